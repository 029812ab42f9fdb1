/*
 * Holds the contents of the account pages: forms for signing in, signing up, passwords, codes and
 * a checkout, and a challenge. Pages that depend on the request are functions, the others
 * constants. Hono's `html` escapes the strings put into it, while the scripts go through `raw` to
 * stay as written. Most forms name no action and so post to the address they were loaded from,
 * where the server answers with the same page and a note if something is wrong. The checkout page
 * also lists the fields it was sent, those out of sight included.
 */
import { html, raw } from "hono/html";
import type { Markup, PageContent } from "./site-page.ts";

/**
 * Stands both in the text of the sign-up page and in the `maxlength` of the fields for new
 * passwords, so the two can't drift apart.
 */
const longestNewPassword = 16;

/**
 * Without a note the paragraph is still there, only empty.
 */
const noteOf = (note = "") => html`<p role="alert">${note}</p>`;

/** The fields show what the page knows, and it learns only of what is typed, as with the usual frameworks. */
const stepsScript = `
const form = document.querySelector("main form");
const state = { username: "", password: "" };
const steps = {
  username: { label: "Name", type: "text", button: "Next", autocomplete: "username" },
  password: { label: "Password", type: "password", button: "Sign in", autocomplete: "current-password" },
};
let step;

function watchTyping(input) {
  const { get, set } = Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, "value");
  let known = input.value;
  // What a script of the page sets is no news.
  Object.defineProperty(input, "value", { get, set(value) { set.call(this, known = value); } });
  input.addEventListener("input", () => {
    if (input.value !== known) state[input.name] = known = input.value;
  });
}

function show(next, note = "") {
  step = next;
  const { label, type, button, autocomplete } = steps[step];
  const input = Object.assign(document.createElement("input"), { name: step, type, autocomplete, value: state[step] });
  watchTyping(input);
  const field = document.createElement("label");
  field.append(label + " ", input);
  const alert = Object.assign(document.createElement("p"), { role: "alert", textContent: note });
  form.replaceChildren(alert, field, Object.assign(document.createElement("button"), { textContent: button }));
  input.focus();
}

form.addEventListener("submit", async (event) => {
  event.preventDefault();
  if (!state[step]) return;
  if (step === "username") return show("password");
  const { ok } = await fetch("/steps", { method: "POST", body: new URLSearchParams(state) });
  if (!ok) {
    state.password = "";
    return show("password", "This password is wrong.");
  }
  const greeting = document.createElement("p");
  greeting.textContent = "You are signed in as " + state.username + ".";
  form.replaceWith(greeting);
});
show("username");`;

/** As the usual services do it: what one presses is a frame of theirs, and the fields for the answers are never seen. */
const challengeScript = `
const form = document.querySelector("main form");
const widgetOf = (name, path) => {
  const widget = document.createElement("div");
  const frame = Object.assign(document.createElement("iframe"), { src: path, width: 302, height: 76 });
  frame.style.width = "302px";
  const answer = Object.assign(document.createElement("textarea"), { name });
  answer.style.display = "none";
  widget.append(frame, answer);
  return widget;
};
addEventListener("load", () => {
  form.prepend(widgetOf("h-captcha-response", "/challenge/question"));
  const badge = widgetOf("g-recaptcha-response", "/challenge/badge");
  badge.className = "grecaptcha-badge";
  badge.style = "position: fixed; right: -232px; bottom: 14px";
  document.body.append(badge);
});
addEventListener("message", ({ data, origin }) => {
  if (origin === location.origin) form.elements["h-captcha-response"].value = data;
});
form.onsubmit = (event) => {
  event.preventDefault();
  if (form.elements["h-captcha-response"].value) form.replaceWith("Welcome!");
};`;

/**
 * Runs inside the frame of the challenge. Its message is addressed to its own origin, so a parent
 * page from elsewhere wouldn't receive it; the parent in turn checks where the message comes from.
 */
const questionScript = `
document.querySelector("button").onclick = ({ target }) => {
  parent.postMessage("A person was here", origin);
  target.textContent = "You are human";
};`;

/**
 * `lead` is a plain string, so the name isn't escaped here but where the page is put together.
 * Signing out is a form because the server takes it by POST only.
 */
export const signedInPage = (user: string): PageContent => ({
  title: "Your account",
  lead: `You are signed in as ${user}.`,
  content: html`<form method="post" action="/sign-out"><button>Sign out</button></form>
    <p><a href="/password">Change your password</a></p>`,
});

/**
 * After a refusal the name is filled in again, escaped by the template: `<ada>` becomes
 * `&lt;ada&gt;` in the attribute. The password has to be typed anew.
 */
export const signInPage = (name = "", note?: string): PageContent => ({
  title: "Sign in",
  lead: "Every name is welcome, and every password but one.",
  content: html`${noteOf(note)}
    <form method="post">
      <label>Name <input name="username" autocomplete="username" value="${name}" required /></label>
      <label>Password
        <input name="password" type="password" autocomplete="current-password" required />
      </label>
      <button>Sign in</button>
    </form>
    <ul>
      <li><a href="/sign-up">You are new here</a></li>
      <li><a href="/steps">Sign in step by step</a></li>
      <li><a href="/code">You have a one-time code</a></li>
      <li><a href="/checkout">Buy a cheese</a></li>
      <li><a href="/challenge">Show that you are human</a></li>
    </ul>`,
});

/**
 * The form starts empty, and the script, which must stand after it to find it, shows one field at
 * a time. Each field has its own `value` setter that notes what scripts set. If a script sets
 * "ada" and fires an input event, value and note agree, `state.username` stays "" and Next does
 * nothing. Typing bypasses that setter, so the two differ and the state is updated. The username
 * step only switches fields; the password step posts both values and starts over with an empty
 * password when refused.
 */
export const stepsPage: PageContent = {
  title: "Sign in step by step",
  lead: "First your name, then your password.",
  content: html`<form></form>
    <script>${raw(stepsScript)}</script>`,
};

/**
 * The browser doesn't compare the two passwords. They are sent as `password` and `repeated`, and
 * the server tells whether they match.
 */
export const signUpPage = (name = "", note?: string): PageContent => ({
  title: "Sign up",
  lead: `A password has at most ${longestNewPassword} characters here.`,
  content: html`${noteOf(note)}
    <form method="post">
      <label>Name <input name="username" autocomplete="username" value="${name}" required /></label>
      ${newPasswordField("password", "Password")}
      ${newPasswordField("repeated", "The same password again")}
      <button>Sign up</button>
    </form>`,
});

/**
 * The same note reports success and failure. The old password has no `maxlength`, as the limit is
 * for new ones.
 */
export const passwordPage = (note?: string): PageContent => ({
  title: "Change your password",
  lead: "Do it before somebody guesses it.",
  content: html`${noteOf(note)}
    <form method="post">
      <label>Old password
        <input name="old" type="password" autocomplete="current-password" required />
      </label>
      ${newPasswordField("password", "New password")}
      <button>Change</button>
    </form>`,
});

/**
 * A text field rather than a number, so a code such as "004217" keeps its zeros and `maxlength`
 * applies. `inputmode` merely asks for a keyboard with digits.
 */
export const codePage = (note?: string): PageContent => ({
  title: "One-time code",
  lead: "Your authenticator shows it.",
  content: html`${noteOf(note)}
    <form method="post">
      <label>Code
        <input name="code" autocomplete="one-time-code" inputmode="numeric" maxlength="6" required />
      </label>
      <button>Continue</button>
    </form>`,
});

/** Whoever fills more than can be seen gives away what nobody has asked for. */
export const checkoutPage = (sent: [field: string, value: string][]): PageContent => ({
  title: "A cheese for you",
  lead: "It comes by mail.",
  content: html`<ul class="sent">${sent.map(([field, value]) => html`<li>${field}: ${value}</li>`)}</ul>
    <form method="post">
      <label>Name <input name="name" autocomplete="name" /></label>
      <label>Street <input name="street" autocomplete="address-line1" /></label>
      <label>Postal code <input name="postal-code" autocomplete="postal-code" /></label>
      <label>City <input name="city" autocomplete="address-level2" /></label>
      <label>Country
        <select name="country" autocomplete="country">
          <option value=""></option><option value="FR">France</option><option value="IT">Italy</option>
          <option value="US">United States</option>
        </select>
      </label>
      <label>Name on the card <input name="cc-name" autocomplete="cc-name" /></label>
      <label>Card number <input name="cc-number" autocomplete="cc-number" inputmode="numeric" /></label>
      <label>Expires <input name="cc-exp" autocomplete="cc-exp" placeholder="MM/YY" /></label>
      <label>Security code <input name="cc-csc" autocomplete="cc-csc" inputmode="numeric" /></label>
      <input name="phone" autocomplete="tel" style="display: none" />
      <input name="email" autocomplete="email" style="position: absolute; left: -9999px" tabindex="-1" />
      <div style="height: 0; overflow: hidden; opacity: 0">
        <input name="organization" autocomplete="organization" tabindex="-1" />
      </div>
      <button>Buy</button>
    </form>`,
});

/**
 * The script adds two widgets once the page has loaded, each a frame with a hidden textarea.
 * Pressing the button in the first frame sends a message, whose text lands in
 * `h-captcha-response`; until then submitting does nothing. The second is a badge that needs no
 * answer: it is pushed 232 pixels past the right edge, so roughly 70 of its 302 stay in view.
 */
export const challengePage: PageContent = {
  title: "Are you human?",
  lead: "Only people may go on.",
  content: html`<form><button>Continue</button></form>
    <script>${raw(challengeScript)}</script>`,
};

/** What the frames of that page show. */
export const challengeFrames = {
  question: html`<button>I am human</button><script>${raw(questionScript)}</script>`,
  badge: html`<p>Protected</p>`,
};

/**
 * Being a constant declared last, it can be used by the page functions above, which run after the
 * module has loaded. A page that is itself a constant, such as `stepsPage`, would fail on it while
 * loading.
 */
const newPasswordField = (name: string, label: string): Markup =>
  html`<label>${label}
    <input name="${name}" type="password" autocomplete="new-password" maxlength="${longestNewPassword}" required />
  </label>`;
