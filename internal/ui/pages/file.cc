/*
 * Shows, saves and removes the bridge's config files, each as a form or as JSON text. FilePage and
 * FilePost look the file up by the name in the path and hand it to an editor made for that one
 * request. The editor's methods work on the file, leave their message in the shared page, and end
 * in showText or showForm, which both finish in render. A message therefore has to be set before
 * the drawing starts.
 */
#include "internal/ui/form/file.h"

#include <algorithm>

#include "base/text.h"
#include "internal/ui/form/form.h"
#include "internal/ui/pages/controls.h"
#include "internal/ui/pages/pages.h"
#include "platform/crypto/hash.h"

namespace tarnwel::ui::pages {
namespace {

using cards::ConfigFile;
using html::Write;
using look::Style;
using look::When;

std::string pathOf(const ConfigFile& file) { return "/files/" + http::EscapePath(file.Name); }

// The hidden action is what FilePost chooses by. It knows "form" and "delete" by name; "save" gets
// to SaveText as the remaining case.
Markup saveRow(std::string_view action, std::string_view secretsNote) {
    return Write(
        R"(<div class="row">{}{}<small>Saving checks the file as the helper will at its next
start; a restart puts it to use. {}</small></div>)",
        look::Hidden("action", action),
        Draw(look::Button{.Label = "Check and save", .Busy = "Saving…"}), secretsNote);
}

// The row for a new item has neither a number nor a checkbox for removal, as there is nothing
// saved yet to remove. Numbers start at 1.
Markup drawRow(const cards::List& list, const form::Row& row, size_t number) {
    if (row.New) {
        return Group(Format("Add a {}", list.Item), Inputs(row.Inputs));
    }
    return Group(Format("{} {}", list.Item, number), Inputs(row.Inputs),
                 Choice("checkbox", row.RemoveName, {"1", "remove", row.Remove}));
}

Markup drawList(const form::Rows& rows) {
    Markup entries;
    for (size_t i = 0; i < rows.Items.size(); i++)
        entries += drawRow(*rows.List, rows.Items[i], i + 1);
    return Write(R"(<section class="card"><div><h2>{}</h2>{}</div>{}</section>)", rows.List->Title,
                 Small(rows.List->Help), entries);
}

// The section for single inputs is left out when there are none, so a file made up of lists alone
// shows no empty card.
Markup formEditor(const ConfigFile& file, const form::View& view) {
    return Write(
        R"(<form class="stack config-form" method="post" action="{}">{}{}{}</form>)", pathOf(file),
        When(!view.Inputs.empty(),
             Write(R"(<section class="card">{}</section>)", Inputs(view.Inputs))),
        look::Each(view.Lists, drawList),
        saveRow("form",
                file.Secrets.empty()
                    ? ""
                    : "Secrets are never shown; an empty secret field keeps the saved one."));
}

// A form of its own, placed after the editor's form, because HTML forms can't be nested.
Markup removal(const ConfigFile& file) {
    return Write(
        R"(<form method="post" action="{}" hx-confirm="Remove {}? Its devices leave Home at the next start.">{}{}</form>)",
        pathOf(file), file.Name, look::Hidden("action", "delete"),
        Draw(look::Button{.Label = "Remove", .Style = Style::Danger}));
}

// Shows whether the file has changed since the page was opened.
std::string fingerprint(std::string_view shown) { return Hex(crypto::Sha256(AsBytes(shown))); }

// `text` fills the box and may be typing that was just refused; `stored` is the redacted file as
// it is now. The fingerprint must come from `stored`, since SaveText compares it with the file and
// not with what was typed.
Markup textEditor(const ConfigFile& file, std::string text, std::string_view stored, bool exists) {
    const look::Field field{
        .Name = "text",
        .Label = file.Name,
        .Value = std::move(text),
        .Help = file.Secrets.empty() ? "" : Format("Saved secrets show as “{}”.", form::Marker),
        .Attributes = Write(
            R"(rows="20" spellcheck="false" autocapitalize="off" {})",
            When(!exists, Write(R"(placeholder="No file yet: paste one to turn this on.")")))};
    return Write(R"(<form class="card source" method="post" action="{}">{}{}{}</form>{})",
                 pathOf(file), look::Hidden(form::ShownName("text"), fingerprint(stored)),
                 look::TextArea(field), saveRow("save", ""), When(exists, removal(file)));
}

// One request for one file.
class editor {
public:
    editor(const Frame& frame, const ConfigFile& description)
        : frame(frame), description(description), file(description, frame.Config.BridgeDir) {}

    // The text view is also the fallback when the file can't be read or decoded as an object, so
    // that it can be mended there.
    http::Response Show(bool asText) {
        if (asText || !description.Form) return showStoredText();
        if (const auto object = storedObject())
            return showForm(form::Show(*description.Form, *object));
        page.Error = "The file isn't a JSON object the form can show; fix it here first.";
        return showStoredText();
    }

    // `shown` is the fingerprint of the text that the page showed at first, if that is known.
    http::Response SaveText(const std::string& text, std::string_view shown) {
        // Both sides are fingerprints of the redacted text, because that is what the page was
        // drawn from. An unreadable file counts as empty text, and a request without a fingerprint
        // skips the comparison.
        if (!shown.empty() && shown != fingerprint(file.ReadRedacted().value_or(""))) {
            page.Error =
                "Not saved: the file has changed since the page was opened. Save again to replace "
                "it.";
            // Keeps the typed text but sends the fingerprint of the file as it is now. If the file
            // was A when opened and is B now, the first save is refused and the second one matches
            // B and goes through.
            return showText(text);
        }
        if (const auto saved = file.Save(text); !saved) {
            notSaved(saved.error());
            return showText(text);
        }
        // Calls the method; the result of the same name above ended with its if statement.
        saved("saved");
        // Reads the file back instead of echoing the typed text, so that secrets just entered come
        // back redacted.
        return showStoredText();
    }

    // The caller must have checked that the file has a form description, as it is dereferenced at
    // once. The typed values are applied to the file as it is at this moment, so settings outside
    // the form are carried over from there.
    http::Response SaveForm(const http::Form& typed) {
        const auto& fields = *description.Form;
        const auto stored = storedObject();
        if (!stored) {
            return Refuse(
                Error("the file isn't a JSON object the form can edit; use the JSON editor."));
        }
        const auto edited = form::Apply(fields, *stored, typed);
        // Joins two steps into one result: the file is written only if the typed values could be
        // applied, and an error from either step lands in the same branch.
        if (const auto saved = edited ? file.Save(form::EncodeObject(*edited)) : edited.error();
            !saved) {
            notSaved(saved.error());
            // Draws what was typed rather than what is stored, so a refused form can be corrected
            // without starting over.
            return showForm(form::ShowTyped(fields, *stored, typed));
        }
        saved("saved from the form");
        return showForm(form::Show(fields, *edited));
    }

    // Both outcomes end in the text view, where file.Exists() decides between the “Remove” button
    // and the placeholder for a missing file.
    http::Response Remove() {
        if (const auto removed = file.Remove(); removed) {
            frame.Config.Logf("ui: {} removed", description.Name);
            page.Flash = description.Name + " is gone. Restart the helper to turn its devices off.";
            page.Restart = RestartOffer{.Next = pathOf(description)};
        } else {
            page.Error = removed.error().Text();
        }
        return showStoredText();
    }

    // Public because FilePost needs it when the request body can't be read, before any action is
    // known.
    http::Response Refuse(const Error& why) {
        notSaved(why);
        return showStoredText();
    }

private:
    // Reads the raw file and not the redacted one: SaveForm writes the edited object back, and
    // redacted input would put the marker in place of the saved secrets. A read error is passed on
    // as it is.
    Result<json::Value> storedObject() const {
        TRY(const auto content, file.ReadRaw());
        return form::DecodeObject(content);
    }

    void notSaved(const Error& why) { page.Error = "Not saved: " + why.Text(); }

    void saved(std::string_view how) {
        frame.Config.Logf("ui: {} {}", description.Name, how);
        page.Flash = "Saved. Restart the helper to use it.";
        page.Restart = RestartOffer{.Next = pathOf(description)};
    }

    http::Response showStoredText() {
        const auto text = file.ReadRedacted();
        // A read error replaces a message set earlier, such as the one from Show or notSaved.
        if (!text) page.Error = text.error().Text();
        return showText(text.value_or(""));
    }

    // Serves stored and refused text alike, which is why it reads the file once more for the
    // fingerprint instead of using its argument.
    http::Response showText(std::string text) {
        const auto toForm =
            look::LinkButton("Edit in the form", pathOf(description), Style::Secondary);
        return render(When(description.Form.has_value(), toForm),
                      textEditor(description, std::move(text), file.ReadRedacted().value_or(""),
                                 file.Exists()));
    }

    // The link's view=json is what FilePage turns into asText; without it the form would open
    // again.
    http::Response showForm(const form::View& view) {
        return render(
            look::LinkButton("Edit as JSON", pathOf(description) + "?view=json", Style::Secondary),
            Write("{}{}", formEditor(description, view),
                  Small("Settings that the form doesn't show are kept as they are; “Edit as JSON” "
                        "shows them.")));
    }

    http::Response render(const Markup& otherView, const Markup& content) {
        page.Title = description.Title;
        page.Head = Write(
            "<div>{}{}</div>", BackLink("Settings", "/settings"),
            look::Head(description.Title, look::Badge("bridge/" + description.Name), otherView));
        const auto warning =
            When(!description.Warning.empty(), look::Notice(look::Tone::Warn, description.Warning));
        return frame.Render(page, Write("{}{}{}", warning, Paragraph(description.About), content));
    }

    // The editor holds references to the frame and to an entry of its config, so it must not
    // outlive the request.
    const Frame& frame;
    const ConfigFile& description;
    const form::File file;
    pages::Page page{.Tab = Tab::Settings};
};

// The name from the path is only compared with the configured names, so a request can reach no
// file outside that list. The result points into config.Files, and null becomes “not found” in
// both handlers.
const ConfigFile* fileOf(const Config& config, const Visit& visit) {
    const auto found =
        std::ranges::find(config.Files, visit.Request.PathValue("name"), &ConfigFile::Name);
    return found == config.Files.end() ? nullptr : &*found;
}

}  // namespace

http::Response FilePage(Frame& frame, Visit& visit) {
    const auto* file = fileOf(frame.Config, visit);
    if (file == nullptr) return http::NotFound();
    return editor(frame, *file).Show(visit.Value("view") == "json");
}

http::Response FilePost(Frame& frame, Visit& visit) {
    const auto* file = fileOf(frame.Config, visit);
    if (file == nullptr) return http::NotFound();
    editor editor(frame, *file);
    // The body has to be read before the action and the fields are asked for. If that fails, the
    // page comes back with the stored text, and a body over the limit gets a message of its own.
    if (const auto read = visit.ReadForm(); !read) {
        return editor.Refuse(Is(read.error(), http::ErrBodyTooLong) ? form::ErrTooBig
                                                                    : read.error());
    }
    const auto action = visit.Value("action");
    // SaveForm relies on this check of file->Form, since it dereferences the description without
    // looking.
    if (action == "form" && file->Form) return editor.SaveForm(visit.Form());
    if (action == "delete") return editor.Remove();
    return editor.SaveText(visit.Value("text"), visit.Value(form::ShownName("text")));
}

}  // namespace tarnwel::ui::pages
