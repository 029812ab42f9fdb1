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
  const query = new URLSearchParams({ nonce: "n", returnOrigin, codeChallenge: hashOf("secret") });
  return fetch(`${service.url}/auth/${route}?${query}`);
}

/** Answers the page that follows the provider's form. */
async function signInAt(route: string) {
  const { url } = await open(route);
  return fetch(url, { method: "POST", body: new URLSearchParams({ email }) });
}

async function exchangeGoogleCode(codeVerifier: string) {
  const done = new URL((await signInAt("google-desktop")).url);
  const code = done.searchParams.get("code");
  const grant = { code, codeVerifier, redirectUri: done.origin + done.pathname };
  return ask(service.url, "POST /auth/google-desktop/exchange", grant);
}

async function appleToken() {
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

test("gives no id token for a code without its verifier", async () => {
  expect((await exchangeGoogleCode("guessed")).status).toBe(400);
});

test("refuses an id token of another nonce or provider, a forged and an old one", async () => {
  const token = await appleToken();
  const answers = [
    await signInWith("apple", token, "other"),
    await signInWith("apple", token),
    await signInWith("google", token, "n"),
    await signInWith("apple", token.replace(/[^.]+$/, "A".repeat(86)), "n"),
  ];
  service.clock.time += 3_600_000;
  answers.push(await signInWith("apple", token, "n"));
  expect(answers.map(({ status }) => status)).toEqual([401, 401, 401, 401, 401]);
});

test("hands a provider's answer to no page but the client's", async () => {
  const foreign = "https://example.org";
  const answers = await Promise.all([
    open("google-desktop", foreign),
    open("apple", foreign),
    fetch(`${service.url}/auth/google-desktop/done?code=c&state=${foreign}`),
  ]);
  expect(answers.map(({ status }) => status)).toEqual([400, 400, 400]);
});
