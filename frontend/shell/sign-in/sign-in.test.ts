/*
 * Drives sign-in from a page's side: setUp() opens a window in a test shell, and the tests play
 * the provider by reading the address given to openExternal and fetching the redirect named in it.
 * Google's answer comes back through a listener on this machine, Apple's by repeated requests,
 * with the host's clock moved by hand. The last two tables check plain functions without a shell.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { createAuthApi } from "../bridge/system-api.ts";
import { isTovaneDefaultWebHandler } from "../links/page-without-tabs.ts";
import { argumentsOf, servingShell, settle } from "../testing.ts";
import { isTrustedAppleAuthApiUrl } from "./apple-sign-in.ts";

/**
 * Sixteen characters, the fewest that isSignInNonce takes.
 */
const nonce = "n".repeat(16);
const google = {
  clientId: import.meta.env.GOOGLE_OAUTH_CLIENT_ID,
  nonce,
  codeChallenge: "c".repeat(43),
  codeVerifier: "v".repeat(43),
};
const apple = { apiUrl: "http://localhost:1", nonce };
const cancelled = { ok: false, cancelled: true };

function setUp() {
  const { host, shell } = servingShell();
  const openExternal = vi.spyOn(host.system, "openExternal");
  const openPage = () => {
    const { page } = shell.openWindow().window;
    return { page, auth: createAuthApi(host.transportOf(page)) };
  };
  /** What the system's browser shows: the provider's page and where that leads back to. */
  const provider = async (count = 1) => {
    // The address is handed over only after asynchronous steps, so this waits for it. The count
    // covers all calls since setUp(), so a test with several attempts has to pass the running
    // total.
    await vi.waitFor(() => expect(openExternal).toHaveBeenCalledTimes(count));
    return new URL(String(openExternal.mock.lastCall?.[0]));
  };
  const redirectOf = (url: URL) => url.searchParams.get("redirect_uri") ?? "";
  return { host, shell, openPage, openExternal, provider, redirectOf, ...openPage() };
}

test("gets Google's code, whatever else is asked of the listener", async () => {
  const { auth, provider, redirectOf } = setUp();
  const answer = auth.getGoogleIdToken(google);
  const url = await provider();
  expect(url.href).toMatch(
    /^http:\/\/127\.0\.0\.1:\d+\/fake-providers\/google\/o\/oauth2\/v2\/auth\?client_id=/,
  );
  const redirectUri = redirectOf(url);
  expect(redirectUri).toMatch(/^http:\/\/127\.0\.0\.1:\d+\/google-sign-in$/);
  // A request for another path gets a 404 and doesn't use up the attempt: the redirect after it
  // still succeeds.
  expect((await fetch(new URL("/favicon.ico", redirectUri))).status).toBe(404);
  // The code is percent-encoded here, so 4%2Fa has to arrive as 4/a in the answer.
  const page = await fetch(`${redirectUri}?state=${nonce}&code=4%2Fa`);
  expect(await page.text()).toContain("Signed in. You can return to Tovane.");
  expect(await answer).toEqual({ ok: true, code: "4/a", redirectUri });
  // The refused connection shows that the listener closes once the answer is given.
  await expect(fetch(redirectUri)).rejects.toThrow();
});

// A refusal with the right state counts as cancelled. A foreign state is a failure, even though it
// brings a code.
test.each([
  [`state=${nonce}&error=access_denied`, cancelled],
  ["state=other&code=a", { ok: false, error: "Google sign-in failed" }],
])("takes %s for no sign-in, and says so", async (query, expected) => {
  const { auth, provider, redirectOf } = setUp();
  const answer = auth.getGoogleIdToken(google);
  const page = await fetch(`${redirectOf(await provider())}?${query}`);
  expect(await page.text()).toContain("Sign-in was not completed.");
  expect(await answer).toEqual(expected);
});

test("opens nothing for a request that is not sound", async () => {
  const { auth, openExternal } = setUp();
  const none = (name: string) => ({ ok: false, error: `${name} sign-in is not available` });
  // Each case spoils one field of a sound request. The verifier, for example, has 42 characters,
  // one fewer than the one that passes elsewhere.
  for (const wrong of [
    { clientId: "https://apps.googleusercontent.com" },
    { nonce: "short" },
    { codeChallenge: `${"c".repeat(43)}+` },
    { codeVerifier: "v".repeat(42) },
  ])
    expect(await auth.getGoogleIdToken({ ...google, ...wrong })).toEqual(none("Google"));
  for (const wrong of [{ apiUrl: "https://api.example" }, { nonce: "short" }])
    expect(await auth.getAppleIdToken({ ...apple, ...wrong })).toEqual(none("Apple"));
  // Checked after all six requests, so none of them has reached the browser.
  expect(openExternal).not.toHaveBeenCalled();
});

test("an attempt ends with the next one, with its page, after ten minutes, and alone", async () => {
  const { host, auth, page, openPage, provider, redirectOf } = setUp();
  // The attempt of a second page, which has to outlive the three ends below and fall only to the
  // time limit.
  const other = openPage().auth.getGoogleIdToken(google);
  const otherRedirect = redirectOf(await provider(1));
  // This Apple request is itself refused for its nonce, yet it ends Google's attempt: run() ends
  // the earlier one before the new visit checks anything.
  const ends = [
    () => void auth.getAppleIdToken({ ...apple, nonce: "short" }),
    () => auth.cancel(),
    () => host.fire(page, "did-start-navigation", { isMainFrame: true, isSameDocument: false }),
  ];
  for (const [index, end] of ends.entries()) {
    const answer = auth.getGoogleIdToken(google);
    // The other page made the first call to openExternal, so these are the second to the fourth.
    const redirectUri = redirectOf(await provider(index + 2));
    end();
    expect(await answer).toEqual(cancelled);
    await expect(fetch(redirectUri)).rejects.toThrow();
  }
  // Even a 404 is an answer: the other page's listener is still running.
  expect((await fetch(new URL("/", otherRedirect))).status).toBe(404);
  host.clock.advance(10 * 60_000);
  expect(await other).toEqual(cancelled);
});

test("says why the system can't open the provider's page", async () => {
  const { auth, openExternal } = setUp();
  // The reason has to reach the page word for word, whichever provider was asked for.
  openExternal.mockRejectedValue(new Error("Opening needs xdg-open."));
  const failure = { ok: false, error: "Opening needs xdg-open." };
  expect(await auth.getGoogleIdToken(google)).toEqual(failure);
  expect(await auth.getAppleIdToken(apple)).toEqual(failure);
});

test("asks for Apple's answer every 700 ms, whatever happens, and no more once it ends", async () => {
  const { host, auth, provider } = setUp();
  // One entry for each request. Pending, a server error, a body that isn't JSON, a failed request
  // and blank tokens all lead to another request; only the sixth entry ends the attempt.
  const answers = [
    async () => Response.json({ pending: true }),
    async () => new Response("", { status: 500 }),
    async () => new Response("<html>"),
    () => Promise.reject(new TypeError("fetch failed")),
    async () => Response.json({ idToken: "", code: "" }),
    async () => Response.json({ idToken: "id", code: "code" }),
  ];
  const fetch = vi.spyOn(globalThis, "fetch");
  // The spy replaces the global function, so it has to go even when an expectation fails.
  onTestFinished(() => fetch.mockRestore());
  fetch.mockImplementation((async () => answers.shift()?.()) as typeof globalThis.fetch);

  const answer = auth.getAppleIdToken(apple);
  // The port is that of apiUrl, with localhost turned into 127.0.0.1. The nonce also serves as the
  // claim token.
  expect((await provider()).href).toBe(
    `http://127.0.0.1:1/auth/apple?nonce=${nonce}&claimToken=${nonce}`,
  );
  for (let asked = 1; asked <= 6; asked++) {
    await vi.waitFor(() => expect(fetch).toHaveBeenCalledTimes(asked));
    await settle();
    // The next wait begins only once the last answer is dealt with, hence settle() before the
    // clock moves. After 699 ms the count still stands; one more millisecond brings the next
    // request.
    host.clock.advance(699);
    await settle();
    expect(fetch).toHaveBeenCalledTimes(asked);
    host.clock.advance(1);
  }
  expect(await answer).toEqual({ ok: true, idToken: "id" });

  fetch.mockImplementation(async () => Response.json({ pending: true }));
  const next = auth.getAppleIdToken(apple);
  // Six requests were made above, so the seventh is the first of this attempt.
  await vi.waitFor(() => expect(fetch).toHaveBeenCalledTimes(7));
  auth.cancel();
  expect(await next).toEqual(cancelled);
  // Longer than seven waits of 700 ms, so a loop left running would have asked again.
  host.clock.advance(5000);
  await settle();
  expect(fetch).toHaveBeenCalledTimes(7);
});

test("signs in in a window of its own where the system would hand the page back", async () => {
  const { host, shell, auth, openExternal } = setUp();
  await shell.defaultBrowser.request();
  const answer = auth.getGoogleIdToken(google);
  const openWindows = () => host.windows.all().filter(({ page }) => page.role === "sign-in");
  await vi.waitFor(() => expect(openWindows()).toHaveLength(1));
  const [window] = openWindows();
  expect(window?.page.getURL()).toContain("/o/oauth2/v2/auth?");
  const request = {
    url: "https://more.example/",
    isPressed: true,
    disposition: "new-window",
  } as const;
  // Narrows the type for the lines below; the wait above has already seen one window.
  if (!window) throw new Error("No window has opened.");
  host.askForWindow(window.page, request);
  host.askForWindow(window.page, { ...request, opened: "talks" });
  const [above] = window.content.children;
  expect(above?.getBounds()).toMatchObject({ x: 0, y: 0, width: 440 });
  if (above) host.fire(above.page, "wants-to-close");
  expect(above?.page.isDestroyed()).toBe(true);
  const page = { role: "sign-in", partition: "persist:desktop-sign-in" };
  // A window that the provider's page asks for gets the same role and partition, and so shares its
  // session.
  const made = argumentsOf(host, "create").map(([options]) => options);
  expect(made.slice(-2)).toMatchObject([{ page }, { page }]);
  // Closing the window is how a user gives up here, so the page hears of a cancelled sign-in and
  // not of an error.
  window.close();
  expect(await answer).toEqual(cancelled);
  expect(openWindows()).toEqual([]);
  expect(openExternal).not.toHaveBeenCalled();
});

// The columns are the program's name, the handlers of http and https, what isDefaultProtocolClient
// says, and the expected answer. A named handler outweighs that client check: the second row is
// false although it says yes. One matching handler beside a blank isn't enough either. Only two
// blanks leave the decision to the check, as the last two rows show.
test.each([
  ["Tovane (Local)", ["Tovane (Local)", "Tovane (Local)"], false, true],
  ["Tovane", ["Google Chrome", "Google Chrome"], true, false],
  ["Tovane", ["Tovane", ""], true, false],
  ["Tovane", ["", ""], true, true],
  ["Tovane", ["", ""], false, false],
])("%s beside the handlers %j (%#)", async (name, [http, https], isClient, expected) => {
  const app = {
    name,
    protocolClientName: async (scheme: string) => (scheme === "http" ? http : https) ?? "",
    isDefaultProtocolClient: async () => isClient,
  };
  expect(await isTovaneDefaultWebHandler(app)).toBe(expected);
});

// The refused rows are plain http to a remote host, https on localhost, a name that ends in
// tovane.example without a dot before it, a host under SERVICE_APP_DOMAIN, and a blank address.
test.each([
  ["https://api.local.tovane.example", true],
  ["http://127.0.0.1:4680", true],
  ["http://api.tovane.example", false],
  ["https://localhost", false],
  ["https://nottovane.example", false],
  [`https://anyone.${import.meta.env.SERVICE_APP_DOMAIN}`, false],
  ["", false],
])("trusts %s with a sign-in: %s", (url, isTrusted) => {
  expect(isTrustedAppleAuthApiUrl(url)).toBe(isTrusted);
});
