/*
 * Leads a new user through three steps, helper, apply and pair, with the step in the query
 * choosing the page. Links, redirects and the restart button carry that address onward, so no
 * position is stored; only saving the settings and finishing write to the store. WizardPost tells
 * its forms apart by a hidden step field, and a form that can't be saved is drawn again with the
 * error.
 */
#include "internal/ui/pages/wizard.h"

#include "internal/ui/pages/helper_form.h"
#include "internal/ui/pages/pairing.h"
#include "platform/http/router.h"

namespace tarnwel::ui::pages {
namespace {

using html::Write;
using look::Button;
using look::Draw;

struct step {
    const char* Name;
    const char* Label;

    std::string Address() const { return Format("/wizard?step={}", Name); }
};

// The name serves as the step in the address, here /wizard?step=helper, and as the value that this
// step's form posts.
constexpr step helperStep{"helper", "Helper"};
constexpr step applyStep{"apply", "Apply"};
constexpr step pairStep{"pair", "Pair"};

http::Response render(const Frame& frame, const step& current, const Markup& content,
                      const std::string& error) {
    Markup steps;
    // The current step is found by its address in memory, so callers have to pass one of these
    // constants; a copy would mark none.
    for (const auto* step : {&helperStep, &applyStep, &pairStep}) {
        steps +=
            Write(R"(<li><a href="{}"{}>{}</a></li>)", step->Address(),
                  look::When(step == &current, Markup(R"( aria-current="step")")), step->Label);
    }
    const auto head = look::Head("Set up", {}, Write(R"(<ol class="progress">{}</ol>)", steps));
    return frame.Render({.Title = "Set up", .Error = error, .Head = head},
                        frame.RestoreNotice() += content);
}

// Takes the form as the caller has it: fresh from the frame for a visit, or after Read or Save has
// refused it.
http::Response helperPage(const Frame& frame, const HelperForm& form,
                          const std::string& error = "") {
    const auto content = Write(R"(<form class="card" method="post" action="/wizard">{}{}
<div class="row">{}<small>All of this can be changed later, under Settings.</small></div></form>)",
                               look::Hidden("step", helperStep.Name), form.Fields(),
                               Draw(Button{.Label = "Next", .Busy = "Saving…"}));
    return render(frame, helperStep, content, error);
}

http::Response applyPage(const Frame& frame) {
    // The restart is offered only when something is pending. It then goes on to the pair step, as
    // Skip does without it.
    const auto content =
        frame.Next().Pending
            ? Write(R"({}<div class="row">{}{}</div>)",
                    look::Empty("rotate-cw", "Apply the settings",
                                Markup("The helper runs with these settings once it restarts.")),
                    frame.RestartButton({.Next = pairStep.Address()}),
                    look::LinkButton("Skip", pairStep.Address(), look::Style::Secondary))
            : Write(R"({}<div class="row">{}</div>)",
                    look::Empty("check", "Nothing to apply",
                                Markup("The helper runs with these settings already.")),
                    look::LinkButton("Next", pairStep.Address()));
    return render(frame, applyStep,
                  Write(R"(<section class="card centered">{}</section>)", content), "");
}

// The button posts finish, which isn't one of the steps but ends the wizard.
http::Response pairPage(const Frame& frame, const std::string& error = "") {
    const auto instructions = Markup(R"(<ol class="steps">
<li>Show a setup code below.</li>
<li>In the Home app, tap <b>+</b> and <b>Add Accessory</b>, and scan the code. On the phone that shows this page, choose <b>More options</b> there and type it.</li>
<li>Home calls the accessory uncertified. Choose <b>Add Anyway</b>.</li>
</ol>)");
    const auto content = Write(
        R"({}<form class="row" method="post" action="/wizard">{}{}<small>You can also pair later, under Pairing.</small></form>)",
        Draw(look::Card{.Title = "Pair with Apple Home"},
             Write("{}{}", instructions, PairingForWizard(frame))),
        look::Hidden("step", "finish"), Draw(Button{.Label = "Go to the dashboard"}));
    return render(frame, pairStep, content, error);
}

}  // namespace

// A missing or unknown step shows the first page.
http::Response Wizard(Frame& frame, Visit& visit) {
    const auto step = visit.Value("step");
    if (step == applyStep.Name) return applyPage(frame);
    if (step == pairStep.Name) return pairPage(frame);
    return helperPage(frame, HelperForm(frame));
}

http::Response WizardPost(Frame& frame, Visit& visit) {
    // Without this, a body that is too large would count as having no fields, and the visitor
    // would be sent back to the start with no reason given.
    if (const auto read = visit.ReadForm(); !read) return http::BodyRefused(read.error());
    const auto step = visit.Value("step");
    if (step == "finish") {
        // If this can't be stored, the visitor stays on the last page and can try again.
        const auto done = frame.Config.Store.SetWizardDone();
        return done ? visit.Redirect("/") : pairPage(frame, done.error().Text());
    }
    if (step != helperStep.Name) return visit.Redirect("/wizard");

    // One form object goes through Read and Save, so either failure can redraw it. The redirect on
    // success makes a reload fetch the apply page instead of saving again.
    HelperForm form(frame);
    if (!form.Read(visit.Form())) return helperPage(frame, form, "Check the marked settings.");
    const auto saved = form.Save();
    return saved ? visit.Redirect(applyStep.Address())
                 : helperPage(frame, form, saved.error().Text());
}

}  // namespace tarnwel::ui::pages
