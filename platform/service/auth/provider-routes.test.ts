/*
 * Walks through whole sign-ins with fetch in place of a browser: it opens a route, follows the
 * redirect to the provider's form, posts an address there and takes the code or id token from
 * where that leads. The token then goes to /auth/sign-in/social. All tests share one service and
 * its clock, which some move forward and none moves back, so each test has to get fresh tokens.
 */
import { afterAll, beforeAll, expect, test } from "vitest";
import type { TestService } from "../contract.ts";
import { ask, signInByCode } from "../test-requests.ts";
import { startTestService } from "../testing.ts";
import { hashOf } from "./users.ts";

const email = "anna@test.example";

let service: TestService;

beforeAll(async () => {
  service = await startTestService();
});
afterAll(() => service.close());

function open(route: string, returnOrigin = service.url) {
  // "secret" is thus the one verifier that fits the codes given here. The Apple route doesn't read
  // the challenge.
  const query = new URLSearchParams({ nonce: "n", returnOrigin, codeChallenge: hashOf("secret") });
  return fetch(`${service.url}/auth/${route}?${query}`);
}

/** Answers the page that follows the provider's form. */
async function signInAt(route: string) {
  // fetch has followed the redirect, so this is the address of the provider's form, with state,
  // nonce and client in its query. Posting to it hands them on.
  const { url } = await open(route);
  return fetch(url, { method: "POST", body: new URLSearchParams({ email }) });
}

async function exchangeGoogleCode(codeVerifier: string) {
  // The form's answer has led on to /auth/google-desktop/done, with the code in the query. Without
  // its query, this is the very redirect address that leadTo has sent, and the exchange has to
  // repeat it.
  const done = new URL((await signInAt("google-desktop")).url);
  const code = done.searchParams.get("code");
  const grant = { code, codeVerifier, redirectUri: done.origin + done.pathname };
  return ask(service.url, "POST /auth/google-desktop/exchange", grant);
}

async function appleToken() {
  // Apple's answer is a form that the browser would post on, so the token has to be read from the
  // HTML. It is empty if there is none.
  return /name="id_token" value="(.+?)"/.exec(await (await signInAt("apple")).text())?.[1] ?? "";
}

function signInWith(provider: string, token: string, nonce?: string) {
  return ask(service.url, "POST /auth/sign-in/social", { provider, idToken: { token, nonce } });
}

test("knows an address as one user, whoever vouches for it", async () => {
  const { user } = await signInByCode(service.url, email);
  const { idToken } = (await exchangeGoogleCode("secret")).body;
  expect((await signInWith("google", idToken, "n")).body.user.id).toBe(user.id);
  expect((await signInWith("apple", await appleToken(), "n")).body.user.id).toBe(user.id);
});

test("knows the desktop program as a client of its own", async () => {
  // The end of this path makes exchangeCode name the desktop program's client id. Nothing needs to
  // listen at the port, since the redirect isn't followed.
  const redirectUri = "http://127.0.0.1:9/google-sign-in";
  const grantFor = async (client_id: string) => {
    const query = new URLSearchParams({
      client_id,
      redirect_uri: redirectUri,
      response_type: "code",
      nonce: "n",
      code_challenge: hashOf("secret"),
    });
    const page = `${service.url}/fake-providers/google/o/oauth2/v2/auth?${query}`;
    const body = new URLSearchParams({ email });
    const answer = await fetch(page, { method: "POST", body, redirect: "manual" });
    // "none:" parses as a URL without a query, so a missing Location gives a null code instead of
    // an exception here.
    const code = new URL(answer.headers.get("Location") ?? "none:").searchParams.get("code");
    return { code, codeVerifier: "secret", redirectUri };
  };
  const exchange = "POST /auth/google-desktop/exchange";
  const grant = await grantFor(import.meta.env.GOOGLE_OAUTH_CLIENT_ID);
  const { idToken } = (await ask(service.url, exchange, grant)).body;
  expect((await signInWith("google", idToken, "n")).body.user.email).toBe(email);
  // This code was given to another client than the one that exchangeCode names for such a path.
  expect((await ask(service.url, exchange, await grantFor("tovane-local"))).status).toBe(400);
});

test("keeps Apple's answer for the desktop program, once and for ten minutes", async () => {
  const claim = async (nonce: string) =>
    (await ask(service.url, "POST /auth/desktop-sign-in/claim", { nonce })).body;
  /** Does what the provider's last page does by itself, and answers the text that the user then reads. */
  const visit = async (nonce: string, fields: Record<string, string>) => {
    // Any claimToken that isn't empty makes the state "claim:" plus the nonce, in place of a
    // page's origin. Only the nonce counts later.
    const start = `${service.url}/auth/apple?nonce=${nonce}&claimToken=${nonce}`;
    const body = new URLSearchParams(fields);
    const page = await (await fetch((await fetch(start)).url, { method: "POST", body })).text();
    // Each match begins with the whole matched text; without it, the name and value of a field
    // remain.
    const inputs = Array.from(page.matchAll(/name="(.+?)" value="(.*?)"/g), ([, ...pair]) => pair);
    const answer = new URLSearchParams(inputs as [string, string][]);
    return (await fetch(`${service.url}/auth/apple/done`, { method: "POST", body: answer })).text();
  };

  expect(await visit("first", { cancel: "1" })).toContain("Sign-in was not completed");
  // A cancelled sign-in keeps nothing, so it looks the same as one that is still going on.
  expect(await claim("first")).toEqual({ pending: true });

  expect(await visit("second", { email })).toContain("Signed in");
  const { idToken } = await claim("second");
  expect((await signInWith("apple", idToken, "second")).body.user.email).toBe(email);
  // The first claim has removed the answer.
  expect(await claim("second")).toEqual({ pending: true });

  await visit("third", { email });
  // Exactly ten minutes are enough, as an answer is dropped once expiresAt <= now.
  service.clock.time += 10 * 60_000;
  expect(await claim("third")).toEqual({ pending: true });
});

test("gives no id token for a code without its verifier", async () => {
  expect((await exchangeGoogleCode("guessed")).status).toBe(400);
});

test("refuses an id token of another nonce or provider, a forged and an old one", async () => {
  const token = await appleToken();
  // In turn: a wrong nonce, none at all, the check of the other provider, and a signature replaced
  // while header and claims stay as they were.
  const answers = [
    await signInWith("apple", token, "other"),
    await signInWith("apple", token),
    await signInWith("google", token, "n"),
    await signInWith("apple", token.replace(/[^.]+$/, "A".repeat(86)), "n"),
  ];
  service.clock.time += 3_600_000;
  // Here token and nonce belong together, so it is the clock alone that makes the service refuse.
  answers.push(await signInWith("apple", token, "n"));
  expect(answers.map(({ status }) => status)).toEqual([401, 401, 401, 401, 401]);
});

test("makes no session for somebody outside, whatever identity they bring", async () => {
  // The token and its nonce are good, so the 403 is due to where the request comes from.
  const idToken = { token: await appleToken(), nonce: "n" };
  const answer = await fetch(`${service.url}/auth/sign-in/social`, {
    method: "POST",
    headers: { "X-Forwarded-For": "203.0.113.7" },
    body: JSON.stringify({ provider: "apple", idToken }),
  });
  expect(answer.status).toBe(403);
});

test("hands a provider's answer to no page but the client's", async () => {
  const foreign = "https://example.org";
  // The first two are refused before they reach a provider. The third goes straight to the last
  // page, which checks the origin in the state again before it would post the code there.
  const answers = await Promise.all([
    open("google-desktop", foreign),
    open("apple", foreign),
    fetch(`${service.url}/auth/google-desktop/done?code=c&state=${foreign}`),
  ]);
  expect(answers.map(({ status }) => status)).toEqual([400, 400, 400]);
});
