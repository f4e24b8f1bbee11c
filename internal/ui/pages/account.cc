#include "internal/ui/pages/account.h"

namespace tarnwel::ui::pages {
namespace {

using html::Write;
using look::Button;
using look::Card;
using look::Style;

struct outcome {
    std::string Flash;
    std::string Error;
    std::string_view WrongField;
};

Markup passwordCard(std::string_view wrongField) {
    const auto field = [&](look::Field field) {
        field.Type = "password";
        if (field.Name == wrongField) field.Attributes += Markup(R"( aria-invalid="true")");
        return Draw(field);
    };
    const auto isNew = Write(R"(required minlength="{}" autocomplete="new-password")", MinPassword);
    const auto form = Write(
        R"(<form class="fields" method="post" action="/account">{}{}{}{}<div class="row">{}</div></form>
<p class="note small muted">A new password signs other browsers out and unpairs the Pendrake app.</p>)",
        look::Hidden("action", "password"),
        field({.Name = "current",
               .Label = "Current password",
               .Attributes = Markup(R"(required autocomplete="current-password")")}),
        field({.Name = "password",
               .Label = "New password",
               .Help = Format("At least {} characters.", MinPassword),
               .Attributes = isNew}),
        field({.Name = "confirm", .Label = "New password again", .Attributes = isNew}),
        Draw(Button{.Label = "Change it", .Busy = "Changing…"}));
    return Draw(Card{.Title = "Change the password"}, form);
}

Markup signOutCard() {
    return Draw(
        Card{.Title = "Sign out"},
        Write(R"(<p class="muted">A browser is signed out by itself after an hour without use.</p>
<div class="row"><form method="post" action="/logout">{}</form>
<form method="post" action="/account" hx-confirm="Sign out every browser, this one too?">{}{}</form></div>)",
              Draw(Button{.Label = "Sign out here", .Style = Style::Secondary}),
              look::Hidden("action", "everywhere"),
              Draw(Button{.Label = "Sign out everywhere", .Style = Style::Danger})));
}

Markup restartCard(const Frame& frame) {
    return Draw(
        Card{.Title = "Restart"},
        Write(
            R"(<p class="muted">The helper is away for a moment. Pairings and settings stay.</p>{})",
            frame.RestartButton({.Style = Style::Secondary})));
}

http::Response draw(const Frame& frame, const outcome& said = {}) {
    return frame.Render(
        {.Title = "Account", .Tab = Tab::Account, .Flash = said.Flash, .Error = said.Error},
        Write(R"(<div class="cards">{}<div class="stack">{}{}</div></div>)",
              passwordCard(said.WrongField), signOutCard(), restartCard(frame)));
}

}  // namespace

http::Response Account::Get(Visit&) { return draw(frame); }

http::Response Account::Post(Visit& visit) {
    const auto action = visit.Value("action");
    if (action == "password") return changePassword(visit);
    if (action == "everywhere") return signOutEverywhere(visit);
    return draw(frame);
}

http::Response Account::changePassword(Visit& visit) {
    const auto verdict = frame.CheckPassword(visit, visit.Value("current"));
    if (verdict.Blocked()) return draw(frame, {.Error = TryLater(verdict)});
    if (!verdict.Passed) {
        return draw(frame, {.Error = "The current password isn't right.", .WrongField = "current"});
    }
    const auto password = visit.Value("password");
    if (password != visit.Value("confirm")) {
        return draw(frame, {.Error = "The new passwords don't match.", .WrongField = "confirm"});
    }
    const auto set = frame.Config.Store.ChangePassword(password, Frame::SessionOf(visit));
    if (!set && !Is(set.error(), ErrNotSaved)) {
        return draw(frame, {.Error = set.error().Text() + ".", .WrongField = "password"});
    }

    passwordSet();
    frame.Config.Logf("ui: password changed from " + visit.Client());
    const auto said = set ? outcome{.Flash = "Password changed. Other browsers are signed out."}
                          : outcome{.Error = set.error().Text() + "."};
    return frame.SignedIn(visit, draw(frame, said));
}

http::Response Account::signOutEverywhere(Visit& visit) {
    const auto saved = frame.Config.Store.SignOutEverywhere();
    frame.Config.Logf("ui: every browser signed out, from " + visit.Client());
    return saved ? visit.Redirect("/login") : draw(frame, {.Error = saved.error().Text()});
}

}  // namespace tarnwel::ui::pages
