// What the pages need beyond htmx. Whole pages are swapped in, so every listener is on the document.
"use strict";

const on = (name, listener, options) => document.addEventListener(name, listener, options);
const byID = (id) => document.getElementById(id);

// ---- A block that polls is replaced whole. This carries over what the reader did to it.

const polls = (element) => element.matches("[hx-trigger^=every]");
let restore = null;

on("htmx:beforeRequest", (event) => {
  const block = event.detail.elt, selection = getSelection();
  if (!polls(block)) return;
  const selecting = !selection.isCollapsed && block.contains(selection.anchorNode);
  if (document.hidden || selecting || block.querySelector(".htmx-request")) event.preventDefault();
});

on("htmx:beforeSwap", ({detail: {target}}) => {
  const kept = [...target.querySelectorAll("details[id], .scroll[id]")].map((e) => [e.id, e.open, e.scrollLeft]);
  const top = scrollY;
  restore = target !== document.body && kept.length > 0 && (() => {
    for (const [id, open, scrollLeft] of kept) Object.assign(byID(id) ?? {}, {open, scrollLeft});
    if (scrollY !== top) scrollTo(scrollX, top);
  });
});

on("htmx:afterSwap", () => {
  if (restore) restore();
  restore = null;
});

// ---- The Home tab's polls bring only the elements that have changed. They are swapped here: htmx would fire
// events for each shape in their graphs, thousands of them, and a phone would freeze.

// What somebody reads: the first of these that isn't above the window.
const topOf = (block) => block.getBoundingClientRect().top;
const firstInView = () => [...document.querySelectorAll("#home-tiles, #home-overview > *, .accessory, #home-source")]
  .find((block) => block.getBoundingClientRect().bottom > 0);

// Browsers remember the heights of the accessories that are out of sight, so these keep their elements.
function keepAccessories(changed) {
  for (const accessory of changed.querySelectorAll(".accessory")) {
    const known = byID(accessory.id);
    if (!known) continue;
    known.replaceChildren(...accessory.childNodes);
    accessory.replaceWith(known);
  }
}

on("htmx:beforeSwap", ({detail, timeStamp}) => {
  if (!detail.shouldSwap || detail.elt.id !== "home-cards") return;
  detail.shouldSwap = false;
  swapped = timeStamp;
  const focused = document.activeElement.id, read = scrollY > 0 && firstInView(), top = read && topOf(read);
  const news = document.createElement("div");
  news.innerHTML = detail.xhr.responseText;
  for (const changed of [...news.children]) {
    keepAccessories(changed);
    byID(changed.id)?.replaceWith(changed);
    changed.querySelectorAll("a, form").forEach((control) => htmx.process(control));
  }
  if (focused && document.activeElement === document.body) byID(focused)?.focus({preventScroll: true});
  const moved = read && byID(read.id) ? topOf(byID(read.id)) - top : 0;
  if (moved !== 0) scrollBy(0, moved);
});

// ---- Only markup goes into the page. Signing in can lead to a download, such as the log, whose lines
// contain text from strangers.

on("htmx:beforeSwap", ({detail}) => {
  if (!detail.shouldSwap || detail.xhr.getResponseHeader("Content-Type")?.startsWith("text/html")) return;
  detail.shouldSwap = false;
  location.assign(detail.xhr.responseURL);
});

// A download leaves the page as it is, with the message that refused the one before.
on("submit", ({target}) => {
  if (target.matches("[action='/snapshot/download']")) document.querySelector(".notice.bad:not(#trouble)")?.remove();
});

// ---- A form isn't sent again before its answer is there. Its buttons aren't really disabled, since they
// would lose the focus.

const buttonsOf = (element) => element.matches("form") ? element.querySelectorAll("button") : [];

on("htmx:confirm", (event) => {
  if (event.detail.elt.matches("form.htmx-request[method=post], form.htmx-request[hx-post]")) event.preventDefault();
});
on("htmx:beforeSend", ({detail}) => buttonsOf(detail.elt).forEach((b) => b.setAttribute("aria-disabled", "true")));
on("htmx:afterRequest", ({detail}) => buttonsOf(detail.elt).forEach((b) => b.removeAttribute("aria-disabled")));

// ---- The second of two quick taps may land on something that the first has just put there. It is ignored then.

const doubleTap = 400, sameFinger = 24; // milliseconds, pixels
let tapped = {at: -doubleTap}, swapped = 0;

// What a press of the control does. "Turn left" does the same twice, but the next "Cancel" ends another timer.
const effect = (control) => control && [
  control.textContent, control.getAttribute("aria-label"), control.href, control.form?.action,
  ...(control.form ? new FormData(control.form) : []),
].join("\n");

on("htmx:afterSwap", ({timeStamp}) => { swapped = timeStamp; });
on("beforeinput", () => { tapped = {at: -doubleTap}; }); // after typing, the next tap is meant
on("click", (event) => {
  if (event.detail === 0) return; // from the keyboard
  const last = tapped, {timeStamp: at, clientX: x, clientY: y, target} = event;
  tapped = {at, x, y, what: effect(target.closest("a, button"))};
  const again = at - last.at < doubleTap && Math.hypot(x - last.x, y - last.y) < sameFinger;
  if (!again || swapped < last.at || tapped.what === last.what) return;
  event.preventDefault();
  event.stopPropagation();
}, {capture: true});

// ---- On a new page the focus starts at the first invalid field, or at the content.

on("htmx:afterSettle", ({detail: {target}}) => {
  if (target !== document.body) return;
  const wrong = document.querySelector("[aria-invalid=true]");
  if (wrong) wrong.focus();
  else if (document.activeElement === document.body) byID("main")?.focus({preventScroll: true});
});

// The browser can't show a message beside a field that is folded away.
on("invalid", ({target}) => target.closest("details")?.setAttribute("open", ""), {capture: true});

// ---- A phone's camera mixes two codes up, so each one replaces the one before.

on("htmx:beforeSwap", ({detail: {shouldSwap, target}}) => {
  if (!shouldSwap || !target.matches(".code-place")) return;
  for (const place of document.querySelectorAll(".code-place")) place.replaceChildren();
});

// ---- The wizard suggests the browser's own time zone.

// What the browser calls it, or its own one without a name. Some browsers use names that the computer's list
// may lack, such as "Asia/Calcutta".
function zoneInBrowser(timeZone) {
  try {
    return new Intl.DateTimeFormat("en", {timeZone}).resolvedOptions().timeZone;
  } catch {
    return timeZone; // a newer one
  }
}

function suggestZone() {
  const zones = document.querySelector("form.first:not(:has([aria-invalid])) [name=tz]:enabled");
  if (!zones?.options || zones.value !== "") return;
  const own = zoneInBrowser();
  zones.value = [...zones.options].find(({value}) => zoneInBrowser(value) === own)?.value ?? "";
}

for (const name of ["DOMContentLoaded", "htmx:afterSwap"]) on(name, suggestZone);

// ---- No request fails silently.

// In milliseconds. Adding a device can take a minute and a half.
const longestLook = 20_000, longestChange = 120_000;
let failedPoll = false;

on("htmx:configRequest", ({detail}) => { detail.timeout = detail.verb === "get" ? longestLook : longestChange; });

function tell(text, element) {
  const notice = byID("trouble");
  failedPoll = text !== "" && polls(element);
  if (notice && notice.textContent !== text) notice.textContent = text;
}

const refused = ({detail: {elt, xhr}}) => {
  const plain = xhr.getResponseHeader("Content-Type")?.startsWith("text/plain");
  tell(`That didn’t work: ${plain ? xhr.responseText.trim().slice(0, 200) : `error ${xhr.status}`}`, elt);
};

const longestRestart = 120_000; // milliseconds
let awaySince = 0;

const unanswered = ({detail: {elt}}) => {
  if (document.querySelector('[hx-get^="/part/restart"]')) { // no answer is expected for a while
    awaySince ||= performance.now();
    if (performance.now() - awaySince < longestRestart) return;
    tell("The helper hasn’t come back. Check that its computer is on. Then restart the helper’s service or the computer.", elt);
    return;
  }
  const live = polls(elt) && byID("live");
  if (live) {
    live.classList.add("stale");
    live.firstChild.data = "No news since ";
  }
  tell(`The helper doesn’t answer. ${polls(elt) ? "This page keeps trying." : "Try again in a moment."}`, elt);
};

on("htmx:responseError", refused);
on("htmx:sendError", unanswered);
on("htmx:timeout", unanswered);

// Going back requests the earlier page again. For that, htmx has other events.
on("htmx:historyCacheMissLoadError", refused);
on("htmx:historyCacheMiss", (event) => {
  const {xhr} = event.detail;
  xhr.timeout = longestLook;
  for (const name of ["error", "timeout"]) xhr.addEventListener(name, () => unanswered(event));
});

// A poll that works doesn't clear the message about a button that failed.
on("htmx:beforeOnLoad", ({detail: {elt, xhr}}) => {
  awaySince = 0;
  if (xhr.status < 400 && (failedPoll || !polls(elt))) tell("", elt);
});

on("click", ({target}) => {
  if (target.id === "trouble") target.textContent = "";
});

// ---- The log (#log) stays at its newest line while "Follow" (#follow) is ticked.

const maxLogLines = 2000, scrollSlack = 4;

function followLog() {
  const log = byID("log");
  if (!log) return;
  while (log.childElementCount > maxLogLines) log.firstElementChild.remove();
  if (byID("follow")?.checked) log.scrollTop = log.scrollHeight;
}

for (const name of ["DOMContentLoaded", "htmx:afterSwap", "htmx:oobAfterSwap", "change"]) on(name, followLog);

on("scroll", ({target: log}) => {
  if (log.id !== "log" || !byID("follow")) return;
  if (log.scrollHeight - log.clientHeight - log.scrollTop > scrollSlack) byID("follow").checked = false;
}, {capture: true});
