/*
 * Serves the setup, sign-in and sign-out pages, with the store's NeedsPassword deciding which of
 * the first two applies. While it holds, the login handlers redirect to /setup; once a password is
 * set, the setup handlers redirect to /. A refused post draws its own form again with the reason,
 * and an accepted one leaves through frame.SignedIn, which takes the redirect or page that
 * follows.
 */
#include "internal/ui/pages/sign_in.h"

namespace tarnwel::ui::pages {
namespace {

using html::Write;
using look::Button;
using look::Draw;
using look::Field;

// The typed code is put back into the form after a refusal, while the two passwords have to be
// typed again.
http::Response setup(const Frame& frame, const std::string& code, const std::string& error) {
    // MinPassword feeds both this attribute and the help text, so they can't drift apart. The
    // browser's check is only a convenience: SetPassword refuses a short password too.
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

// The hidden field carries next through each failed attempt, so the visitor still lands there in
// the end. Callers pass it through LocalPath first.
http::Response login(const Frame& frame, const std::string& next, const std::string& error) {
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

}  // namespace

http::Response SignIn::SetupPage(Visit& visit) {
    if (!frame.Config.Store.NeedsPassword()) return visit.Redirect("/");
    return setup(frame, "", "");
}

http::Response SignIn::SetupPost(Visit& visit) {
    auto& store = frame.Config.Store;
    if (!store.NeedsPassword()) return visit.Redirect("/");
    const auto code = visit.Value("code");
    const auto password = visit.Value("password");

    // The comparison runs inside Check so that its outcome counts for this client. Blocked is
    // tested before Passed, because a blocked client should read how long to wait and not that the
    // code is wrong.
    const auto verdict =
        frame.Passwords.Check(visit.Client(), [&] { return store.CheckSetupCode(code); });
    if (verdict.Blocked()) return setup(frame, code, TryLater(verdict, "codes"));
    if (!verdict.Passed) return setup(frame, code, "That isn't the setup code.");
    // Compared before SetPassword, so a typing mistake doesn't use up the code.
    if (password != visit.Value("confirm")) return setup(frame, code, "The passwords don't match.");

    const auto set = store.SetPassword(password);
    // ErrNotSaved alone goes on: the password counts as set, though it wasn't saved. Other errors,
    // such as for a password of 9 characters, leave the code usable, so the form returns. The
    // texts come without a full stop, hence the one added.
    if (!set && !Is(set.error(), ErrNotSaved)) return setup(frame, code, set.error().Text() + ".");
    events.PasswordSet();
    frame.Config.Logf("ui: password set from " + visit.Client());
    if (set) return frame.SignedIn(visit, visit.Redirect("/wizard"));

    // The code is used up, so its form would lead nowhere.
    const Page unsaved{.Title = "Welcome", .Error = set.error().Text() + ".", .Narrow = true};
    const auto onward = Write("<p>{}</p>", look::LinkButton("Continue", "/wizard"));
    return frame.SignedIn(visit, frame.Render(unsaved, onward));
}

http::Response SignIn::LoginPage(Visit& visit) {
    if (frame.Config.Store.NeedsPassword()) return visit.Redirect("/setup");
    return login(frame, LocalPath(visit.Value("next")),
                 visit.Has("unsaved") ? "You were signed out meanwhile, so nothing was saved. Sign "
                                        "in to go back and try again."
                                      : "");
}

http::Response SignIn::LoginPost(Visit& visit) {
    if (frame.Config.Store.NeedsPassword()) return visit.Redirect("/setup");
    // Checked again although LoginPage did so, since the hidden field can come back with anything:
    // //evil.example becomes /.
    const auto next = LocalPath(visit.Value("next"));
    const auto verdict = frame.CheckPassword(visit, visit.Value("password"));
    if (verdict.Passed) return frame.SignedIn(visit, visit.Redirect(next));
    if (verdict.Blocked()) return login(frame, next, TryLater(verdict));
    // A blocked attempt has returned by now, so only a wrong password is logged.
    frame.Config.Logf("ui: wrong password from " + visit.Client());
    return login(frame, next, "That isn't the password.");
}

http::Response SignIn::Logout(Visit& visit) {
    // The event only reports the sign-out; Frame::SignedOut is what makes the answer remove the
    // browser's cookie.
    events.SignedOut();
    return Frame::SignedOut(visit, visit.Redirect("/login"));
}

}  // namespace tarnwel::ui::pages
