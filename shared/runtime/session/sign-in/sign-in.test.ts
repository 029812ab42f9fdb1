// @vitest-environment happy-dom
import { afterEach, describe, expect, test, vi } from "vitest";
import type { DesktopSignInResult } from "../../../types/sign-in.ts";
import { MemoryAuth } from "../../platforms/bridge/memory-auth.ts";
import { installMemoryBridge } from "../../platforms/bridge/memory-bridge.ts";
import { testRuntime } from "../../testing.ts";
import { parseSignInResult } from "./parse-sign-in-result.ts";
import { openAppleSignInPopup, openGoogleSignInPopup } from "./sign-in-popups.ts";

const apiUrl = "https://api.test";
const home = { id: "home", identifier: "home", name: "Home", createdAt: 1, updatedAt: 1 };
const user = { id: "anna", email: "anna@test.example", spaces: [home] };

/**
 * Builds a new response for each request, because a body can be read only once.
 */
const accepts = (body: unknown) => async () => Response.json(body);
const refuses = (body: unknown) => async () => Response.json(body, { status: 401 });

/** A form before a service that accepts everybody, but for the routes that are given. */
function setUp(routes: Record<string, () => Promise<Response>> = {}) {
  // Keyed by path, so a second request to the same route replaces the first one's body.
  const sent: Record<string, unknown> = {};
  const fetch: typeof globalThis.fetch = (url, init) => {
    const { pathname } = new URL(String(url));
    sent[pathname] = JSON.parse(String(init?.body));
    // One default answer serves every route: `user` and `session` satisfy a sign-in, `idToken`
    // satisfies the exchange of a code, and the lack of `codePage` means that sending a code names
    // no page.
    return (
      routes[pathname] ?? accepts({ user, session: { token: "secret" }, idToken: "given" })
    )();
  };
  const { authFlow, accounts } = testRuntime({}, { fetch });
  return { flow: authFlow, accounts, sent };
}

// Fake timers and the spies on `window.open` would otherwise reach into the next test.
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

describe("by a code", () => {
  test("saves the account under the typed address where the service names none", async () => {
    const { flow, accounts, sent } = setUp({
      "/auth/sign-in/email-otp": accepts({ user: { id: "anna", spaces: [home] }, token: "secret" }),
    });
    flow.setEmail(" typed@test.example ");
    const sending = flow.sendCode();
    // The form is busy before the first await, so this can be checked while the request is still
    // under way.
    expect(flow).toMatchObject({ step: "email", isLoading: true });
    await sending;
    expect(flow).toMatchObject({ step: "code", isLoading: false });

    // Arabic and Persian digits are expected to become plain ones, separators to go, and the text
    // to end after six digits: 12, 34, 56, without the 78.
    flow.setCode("12-٣٤ ۵۶ 78");
    await flow.verifyCode();
    const email = "typed@test.example";
    expect(sent).toEqual({
      "/auth/send-code": { email },
      "/auth/sign-in/email-otp": { email, otp: "123456" },
    });
    expect(accounts.accounts).toMatchObject([{ id: "anna", email, spaces: [home] }]);
    expect(await accounts.readToken("anna")).toBe("secret");
  });

  // Each row holds an answer and the texts expected from the two routes. Sending reads `error`
  // before `message`, verifying reads `message` alone, so the first row gives "First" and then
  // "Second". Neither an HTML body nor a failed connection offers a reason, so each route's own
  // text shows.
  test.each([
    [refuses({ error: "First", message: "Second" }), "First", "Second"],
    [refuses({ message: "Second" }), "Second", "Second"],
    [
      async () => new Response("<html>", { status: 502 }),
      "Failed to send verification code",
      "Sign-in failed",
    ],
    [
      () => Promise.reject(new TypeError("Failed to fetch")),
      "Failed to send verification code",
      "Sign-in failed",
    ],
  ])("tells a failure and keeps what was typed (%#)", async (answer, onSending, onVerifying) => {
    const { flow, accounts } = setUp({
      "/auth/send-code": answer,
      "/auth/sign-in/email-otp": answer,
    });
    // The step stays "email" because `sendCode` moves on only after a success.
    const typed = { email: user.email, code: "123456", step: "email", isLoading: false };
    flow.setEmail(typed.email);
    flow.setCode(typed.code);

    await flow.sendCode();
    expect(flow).toMatchObject({ ...typed, error: onSending });
    // Unlike `sendCode`, which keeps its failure in the form, `verifyCode` also rejects.
    await expect(flow.verifyCode()).rejects.toThrow(onVerifying);
    expect(flow).toMatchObject({ ...typed, error: onVerifying });
    expect(accounts.accounts).toEqual([]);
  });

  test("leaves the next form alone with the answer to one that was left", async () => {
    const { flow } = setUp();
    flow.setEmail(user.email);
    const sending = flow.sendCode();
    // The reset raises the store's generation while the request is pending. Without that check,
    // the late answer would move the emptied form to the "code" step.
    flow.reset();
    await sending;
    expect(flow).toMatchObject({ step: "email", email: "", isLoading: false });
  });
});

// Each answer passes the checks before the one it is meant to fail: the id 7 is no string, the
// next user has no spaces, and the last answer has a session without a token.
test.each([
  [null, "no result"],
  [{ user: { id: 7, spaces: [] }, token: "t" }, "no user"],
  [{ user: { id: "anna" }, token: "t" }, "no space membership"],
  [{ user, session: {} }, "no session token"],
])("refuses the answer %j", (answer, missing) => {
  expect(() => parseSignInResult(answer, "")).toThrow(`Sign-in succeeded but ${missing} returned`);
});

test("prefers the session's token", () => {
  const answer = { user, token: "outer", session: { token: "inner" } };
  expect(parseSignInResult(answer, "").sessionToken).toBe("inner");
});

describe("through the shell", () => {
  const signInWith = { google: "signInWithGoogle", apple: "signInWithApple" } as const;

  // The first row has no `redirectUri` and falls back to the service's page; the second must be
  // passed on unchanged.
  test.each([
    [undefined, `${apiUrl}/auth/google-desktop/done`],
    ["http://127.0.0.1:9/done", "http://127.0.0.1:9/done"],
  ])("exchanges Google's code that came by %s", async (given, redirectUri) => {
    const answer = { ok: true, code: "once", redirectUri: given } as const;
    const { auth } = installMemoryBridge({ auth: new MemoryAuth(answer) });
    const { flow, sent } = setUp();

    expect(await flow.signInWithGoogle()).toMatchObject({ user: { id: "anna" } });
    const { nonce, codeVerifier } = auth.requests[0] ?? {};
    // 32 random bytes make 44 base64 characters, the last of them "=" padding. Without it 43
    // remain, the shortest verifier that PKCE permits.
    expect(codeVerifier).toMatch(/^[\w-]{43,128}$/);
    expect(sent).toEqual({
      "/auth/google-desktop/exchange": { code: "once", codeVerifier, redirectUri },
      "/auth/sign-in/social": {
        provider: "google",
        disableRedirect: true,
        idToken: { token: "given", nonce },
      },
    });

    // A second visit must draw new values, as a reused nonce or verifier would no longer tie an
    // answer to its own request.
    await flow.signInWithGoogle();
    expect(auth.requests[1]?.nonce).not.toBe(nonce);
    expect(auth.requests[1]?.codeVerifier).not.toBe(codeVerifier);
  });

  // The visit throws a `SignInCancelledError`, which the store turns into null before `run` could
  // record it as a failure.
  test.each(["google", "apple"] as const)("shows no error when %s is cancelled", async (name) => {
    installMemoryBridge({ auth: new MemoryAuth() });
    const { flow } = setUp();
    expect(await flow[signInWith[name]]()).toBeNull();
    expect(flow).toMatchObject({ error: null, isLoading: false });
  });

  test("a code by mail takes the place of a provider that has not answered", async () => {
    vi.useFakeTimers();
    // Holds the promise's `resolve`, so that the test decides when the provider answers.
    let comeBack = (_answer: DesktopSignInResult) => {};
    const answer = new Promise<DesktopSignInResult>((resolve) => {
      comeBack = resolve;
    });
    const { auth } = installMemoryBridge({ auth: new MemoryAuth(answer) });
    const { flow, accounts } = setUp();
    const abandoned = flow.signInWithGoogle();
    expect(flow.isLoading).toBe(true);
    // After one second in a shell the form is freed, though the visit itself goes on: nothing has
    // been cancelled yet.
    await vi.advanceTimersByTimeAsync(1000);
    expect([flow.isLoading, auth.cancelled]).toEqual([false, 0]);

    flow.setEmail(user.email);
    const sending = flow.sendCode();
    // Starting another request leaves the provider, which cancels the shell's visit once, and then
    // marks the form as busy for the new request.
    expect([flow.isLoading, auth.cancelled]).toEqual([true, 1]);
    await sending;
    // The code arrives for an outdated generation, so the sign-in ends in null before the exchange
    // and leaves the form at the step the mail has reached.
    comeBack({ ok: true, code: "late" });
    expect(await abandoned).toBeNull();
    expect(flow).toMatchObject({ step: "code", isLoading: false, error: null });
    expect(accounts.accounts).toEqual([]);
  });

  const idToken: DesktopSignInResult = { ok: true, idToken: "id" };
  const code: DesktopSignInResult = { ok: true, code: "once" };
  const social = "/auth/sign-in/social";
  const exchange = "/auth/google-desktop/exchange";

  // The rows fail at successive points: the shell's own error, a refused exchange, an exchange
  // without a token, a code where Apple's way accepts only a token, a refused sign-in whose
  // `message` goes before its `error`, and an account without an address. The last one gets
  // through parsing with an empty email and stops in `persistSignIn`, ahead of the first save.
  test.each([
    ["google", { ok: false, error: "No browser" }, {}, "No browser"],
    ["google", code, { [exchange]: refuses({ error: "Used up" }) }, "Used up"],
    ["google", code, { [exchange]: accepts({}) }, "Google sign-in failed"],
    ["apple", code, {}, "Apple sign-in failed"],
    ["apple", idToken, { [social]: refuses({ message: "Expired", error: "No" }) }, "Expired"],
    [
      "apple",
      idToken,
      { [social]: accepts({ user: { id: "anna", spaces: [] }, token: "t" }) },
      "Sign-in succeeded but no email returned",
    ],
  ] as const)("%s fails on %j and saves nothing (%#)", async (name, answer, routes, error) => {
    installMemoryBridge({ auth: new MemoryAuth(answer) });
    const { flow, accounts } = setUp(routes);
    await expect(flow[signInWith[name]]()).rejects.toThrow(error);
    expect(flow).toMatchObject({ error, isLoading: false });
    expect(accounts.accounts).toEqual([]);
  });
});

describe("in a popup", () => {
  const request = { apiUrl, nonce: "n", returnOrigin: "https://page.test", codeChallenge: "c" };
  // Dispatching runs the listeners at once, so each message has been judged before the next is
  // posted.
  const post = (origin: string, data: unknown) =>
    window.dispatchEvent(new MessageEvent("message", { origin, data }));

  test("waits for an answer of its own type from the service, then closes the window", async () => {
    vi.useFakeTimers();
    // `close` is a mock that leaves `closed` false, so the check for a closed window cannot settle
    // the promise here.
    const popup = { closed: false, close: vi.fn() };
    vi.spyOn(window, "open").mockReturnValue(popup as never);
    const answer = openAppleSignInPopup(request);

    const type = "tovane-apple-id-token";
    // This origin begins with the right one, so a comparison by prefix would let it in.
    post(`${apiUrl}.example.org`, { type, idToken: "foreign" });
    post(apiUrl, { type: "tovane-google-id-token", idToken: "of another popup" });
    // Right origin and type, but Apple's popup reads no code, so it has to go on waiting.
    post(apiUrl, { type, code: "not enough" });
    post(apiUrl, null);
    post(apiUrl, { type, idToken: "right" });
    expect(await answer).toEqual({ ok: true, idToken: "right" });
    expect(popup.close).toHaveBeenCalledOnce();
    // No timer left means that the check for a closed window has stopped as well.
    expect(vi.getTimerCount()).toBe(0);
  });

  test("tells that the browser blocked it", async () => {
    // A browser that blocks a popup returns null from `window.open`. The promise then resolves
    // with the error instead of rejecting.
    vi.spyOn(window, "open").mockReturnValue(null);
    const error = "Google sign-in popup was blocked";
    expect(await openGoogleSignInPopup(request)).toEqual({ ok: false, error });
  });
});
