/*
 * Serves the pages that set, check and change the password and that end sessions. Setup and login
 * exclude each other: while the store needs a password, login leads to setup, and once it has one,
 * setup leads to the home page. The posts check the code or the current password first, and on
 * failure draw the same form again with the error. A new password counts even if the store could
 * only report ErrNotSaved, so both ways of setting one then still sign the browser in and show the
 * problem.
 */
#include "internal/ui/pages/pages.h"

namespace tarnwel::ui::pages {
namespace {

using html::Write;
using look::Button;
using look::Card;
using look::Draw;
using look::Field;
using look::Style;

// Draws the setup form, at first and after each failure. The typed code is put back into its
// field, while both passwords have to be typed again.
http::Response drawSetup(const Frame& frame, const std::string& code, const std::string& error) {
    // The minimum length here only helps in the browser. The post handlers rely on the store,
    // whose refusal they show as the error.
    const auto newPassword =
        Write(R"(required minlength="{}" autocomplete="new-password")", MinPassword);
    const auto content = Write(
        R"(<section class="card">
<p>The one-time setup code comes from the computer that the helper runs on:</p>
<p class="command"><code>{}</code></p>
<p class="small muted">On a Linux service, run it with <code>sudo</code>. The code works once: setting the password retires it.</p>
<form class="fields" method="post" action="/setup">{}{}{}<div class="row">{}</div></form>
</section>)",
        frame.Cmd("ui code"),
        Draw(Field{.Name = "code",
                   .Label = "Setup code",
                   .Value = code,
                   .Attributes = Markup(R"(class="code" required autofocus autocomplete="off" )"
                                        R"(autocapitalize="characters" spellcheck="false" )"
                                        R"(placeholder="XXXX-XXXX-XXXX")")}),
        Draw(Field{.Name = "password",
                   .Label = "Password",
                   .Type = "password",
                   .Help = Format("At least {} characters. Anyone with it can see the setup codes "
                                  "and change the settings.",
                                  MinPassword),
                   .Attributes = newPassword}),
        Draw(Field{.Name = "confirm",
                   .Label = "Password again",
                   .Type = "password",
                   .Attributes = newPassword}),
        Draw(Button{.Label = "Continue", .Busy = "Checking…"}));
    const auto head = look::Head(
        "Welcome to the Pendrake Helper",
        Markup(
            R"(<p class="lead">Prove that this is your helper, and pick a password for this page.</p>)"));
    return frame.Render({.Title = "Welcome", .Error = error, .Head = head, .Narrow = true},
                        content);
}

// `next` travels through a hidden field, so a wrong password doesn't lose the page that the
// visitor wanted.
http::Response drawLogin(const Frame& frame, const std::string& next, const std::string& error) {
    const auto content = Write(
        R"(<section class="card">
<form class="fields" method="post" action="/login">{}{}<div class="row">{}</div></form>
</section>
<p class="small muted">Forgot it? On the helper’s computer, <code>{}</code> clears the password and prints a new setup code.</p>)",
        look::Hidden("next", next),
        Draw(Field{.Name = "password",
                   .Label = "Password",
                   .Type = "password",
                   .Attributes = Markup(R"(required autofocus autocomplete="current-password")")}),
        Draw(Button{.Label = "Sign in", .Busy = "Checking…"}), frame.Cmd("ui reset"));
    return frame.Render({.Title = "Sign in", .Error = error, .Narrow = true}, content);
}

// What the account page has to say after a post. WrongField is a view and must outlive the
// drawing, which string literals do. Left empty, it marks no field.
struct outcome {
    std::string Flash;
    std::string Error;
    std::string_view WrongField;
};

Markup passwordCard(std::string_view wrongField) {
    // Takes its field by value, so each call can finish its own copy before drawing it.
    const auto field = [&](look::Field field) {
        field.Type = "password";
        // The added attribute starts with a space because the attributes before it end without
        // one.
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

// The two forms go different ways: the first posts to Logout, the second to AccountPost, where the
// hidden action picks signOutEverywhere. Only the second asks for confirmation.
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

// Without an outcome this is the plain page, as a GET or an unknown action gets it.
http::Response draw(const Frame& frame, const outcome& said = {}) {
    return frame.Render(
        {.Title = "Account", .Tab = Tab::Account, .Flash = said.Flash, .Error = said.Error},
        Write(R"(<div class="cards">{}<div class="stack">{}{}</div></div>)",
              passwordCard(said.WrongField), signOutCard(), restartCard(frame)));
}

// The current password is checked before the new one is looked at, so no change starts without it.
// Each refusal returns before the store is touched and names the field to mark.
http::Response changePassword(Frame& frame, Visit& visit) {
    const auto verdict = frame.CheckPassword(visit, visit.Value("current"));
    // A block is told apart from a wrong password, so that the page can say how long to wait. It
    // marks no field, since the typed password may well be right.
    if (verdict.Blocked()) return draw(frame, {.Error = TryLater(verdict)});
    if (!verdict.Passed) {
        return draw(frame, {.Error = "The current password isn't right.", .WrongField = "current"});
    }
    const auto password = visit.Value("password");
    if (password != visit.Value("confirm")) {
        return draw(frame, {.Error = "The new passwords don't match.", .WrongField = "confirm"});
    }
    const auto set = frame.Config.Store.ChangePassword(password, Frame::SessionOf(visit));
    // ErrNotSaved is no refusal: the new password already counts, and only the disk lacks it.
    // Returning here would leave the apps' data in place and this browser without a session under
    // the new password.
    if (!set && !Is(set.error(), ErrNotSaved)) {
        return draw(frame, {.Error = set.error().Text() + ".", .WrongField = "password"});
    }

    frame.ForgetHome();  // a new password unpairs the apps
    frame.Config.Logf("ui: password changed from " + visit.Client());
    const auto said = set ? outcome{.Flash = "Password changed. Other browsers are signed out."}
                          : outcome{.Error = set.error().Text() + "."};
    // The page goes out through SignedIn, whose cookie keeps this browser in although the change
    // has ended the other sessions.
    return frame.SignedIn(visit, draw(frame, said));
}

// The sessions end even if that can't be saved, so the log line comes before the result is looked
// at. A failed save draws the page instead of redirecting, because the login page wouldn't show
// the error.
http::Response signOutEverywhere(const Frame& frame, Visit& visit) {
    const auto saved = frame.Config.Store.SignOutEverywhere();
    frame.Config.Logf("ui: every browser signed out, from " + visit.Client());
    return saved ? visit.Redirect("/login") : draw(frame, {.Error = saved.error().Text()});
}

}  // namespace

http::Response SetupPage(Frame& frame, Visit& visit) {
    if (!frame.Config.Store.NeedsPassword()) return visit.Redirect("/");
    return drawSetup(frame, "", "");
}

http::Response SetupPost(Frame& frame, Visit& visit) {
    auto& store = frame.Config.Store;
    if (!store.NeedsPassword()) return visit.Redirect("/");
    const auto code = visit.Value("code");
    const auto password = visit.Value("password");

    // The code is checked before the passwords are compared. If those differ, the form comes back
    // with the code filled in, and only the passwords need typing again.
    const auto verdict = frame.CheckSetupCode(visit, code);
    if (verdict.Blocked()) return drawSetup(frame, code, TryLater(verdict, "codes"));
    if (!verdict.Passed) return drawSetup(frame, code, "That isn't the setup code.");
    if (password != visit.Value("confirm"))
        return drawSetup(frame, code, "The passwords don't match.");

    const auto set = store.SetPassword(password);
    // As in changePassword, ErrNotSaved goes on, since the password counts already.
    if (!set && !Is(set.error(), ErrNotSaved))
        return drawSetup(frame, code, set.error().Text() + ".");
    // Setup isn't only for the first run. A reset clears the password and leads back here, so what
    // the apps sent before is forgotten as well.
    frame.ForgetHome();
    frame.Config.Logf("ui: password set from " + visit.Client());
    if (set) return frame.SignedIn(visit, visit.Redirect("/wizard"));

    // The code is used up, so its form would lead nowhere.
    const Page unsaved{.Title = "Welcome", .Error = set.error().Text() + ".", .Narrow = true};
    // A link and not a redirect, which would skip past the error.
    const auto onward = Write("<p>{}</p>", look::LinkButton("Continue", "/wizard"));
    return frame.SignedIn(visit, frame.Render(unsaved, onward));
}

// Only the presence of `unsaved` in the address counts, not its value. It explains to someone
// whose session ended during a change why the login form appeared.
http::Response LoginPage(Frame& frame, Visit& visit) {
    if (frame.Config.Store.NeedsPassword()) return visit.Redirect("/setup");
    return drawLogin(frame, LocalPath(visit.Value("next")),
                     visit.Has("unsaved")
                         ? "You were signed out meanwhile, so nothing was saved. Sign "
                           "in to go back and try again."
                         : "");
}

http::Response LoginPost(Frame& frame, Visit& visit) {
    if (frame.Config.Store.NeedsPassword()) return visit.Redirect("/setup");
    // The hidden field comes back from the browser and may hold something else by now, so it goes
    // through LocalPath again before it is used for the redirect.
    const auto next = LocalPath(visit.Value("next"));
    const auto verdict = frame.CheckPassword(visit, visit.Value("password"));
    if (verdict.Passed) return frame.SignedIn(visit, visit.Redirect(next));
    if (verdict.Blocked()) return drawLogin(frame, next, TryLater(verdict));
    // Reached only by a wrong password outside a block, so tries during a block add no lines here.
    frame.Config.Logf("ui: wrong password from " + visit.Client());
    return drawLogin(frame, next, "That isn't the password.");
}

http::Response Logout(Frame& frame, Visit& visit) {
    // The flows of adding a device hold what was typed in earlier steps, so they are dropped with
    // the session. Clear isn't told whose they are: a flow begun in another browser goes too.
    frame.Adds.Clear();
    return Frame::SignedOut(visit, visit.Redirect("/login"));
}

http::Response AccountPage(Frame& frame, Visit&) { return draw(frame); }

// Both forms of the account page post here and differ in their hidden `action`. An unknown or
// absent one changes nothing.
http::Response AccountPost(Frame& frame, Visit& visit) {
    const auto action = visit.Value("action");
    if (action == "password") return changePassword(frame, visit);
    if (action == "everywhere") return signOutEverywhere(frame, visit);
    return draw(frame);
}

}  // namespace tarnwel::ui::pages
