/*
 * Covers sign-in by code, the limits on wrong codes, the API tokens of a session and the origins
 * whose pages may ask. Each test has a service of its own, so users, counted tries and a moved
 * clock don't reach the next one. `tryCode` asks as the service's owner, whom the hourly limit
 * doesn't hold back; `guess` asks as somebody outside, whom it does.
 */
import { decodeJwt } from "jose";
import { afterEach, beforeEach, expect, test } from "vitest";
import type { TestService } from "../contract.ts";
import { ask, requestCode, signInByCode } from "../test-requests.ts";
import { startTestService } from "../testing.ts";

const email = "anna@test.example";

let service: TestService;

beforeEach(async () => {
  const env = { SERVICE_TOKEN_SECONDS: "20", SERVICE_PAGE_ORIGINS: "https://app.example" };
  service = await startTestService({ env });
});
afterEach(() => service.close());

function tryCode(otp: string, address = email) {
  return ask(service.url, "POST /auth/sign-in/email-otp", { email: address, otp });
}

/** As somebody who can't read the codes. */
async function guess(otp: string, of = email): Promise<number> {
  // With this header the request counts as one from outside.
  const headers = { "X-Forwarded-For": "203.0.113.7" };
  const body = JSON.stringify({ email: of, otp });
  const address = `${service.url}/auth/sign-in/email-otp`;
  return (await fetch(address, { method: "POST", headers, body })).status;
}

async function tryWrongCodes(times: number) {
  // Codes are six digits, so "wrong" can't be right by chance.
  for (let tried = 0; tried < times; tried++) await tryCode("wrong");
}

test("makes the user at the first sign-in, and knows them in any spelling", async () => {
  const { user } = await signInByCode(service.url, email);
  expect(user).toEqual({ id: expect.any(String), email, spaces: [] });

  await ask(service.url, "POST /dev/spaces", { email, name: "Team" });
  const code = await requestCode(service.url, email);
  expect(code).toMatch(/^\d{6}$/);
  // One less than the limit: with wrong_tries at 4 the right code still passes, as 4 < 5.
  await tryWrongCodes(4);
  expect((await tryCode(code, " Anna@Test.example ")).body.user).toMatchObject({
    id: user.id,
    spaces: [{ name: "Team", identifier: "team" }],
  });
});

// Each entry spoils a fresh code in one way. The last two sit right on the limit: five wrong tries
// are no longer below five, and after exactly ten minutes expires_at is no longer later than now.
test.each<[string, (code: string) => unknown]>([
  ["was used", (code) => tryCode(code)],
  ["is not the newest", () => requestCode(service.url, email)],
  ["comes after five wrong ones", () => tryWrongCodes(5)],
  ["is ten minutes old", () => (service.clock.time += 10 * 60_000)],
])("refuses a code that %s", async (_name, spoil) => {
  const code = await requestCode(service.url, email);
  await spoil(code);
  const text = "Wrong or expired code";
  // The answer is the same in all four cases, so it doesn't tell what was wrong with the code.
  expect(await tryCode(code)).toEqual({ status: 401, body: { error: text, message: text } });
});

test("new codes don't allow others more than twenty wrong ones in an hour", async () => {
  for (let count = 0; count < 20; count++) {
    // New codes come at counts 0, 4, 8, 12 and 16, so none sees more than four wrong tries. Only
    // the hourly count can reach its limit.
    if (count % 4 === 0) await requestCode(service.url, email);
    expect(await guess("wrong")).toBe(401);
  }
  const code = await requestCode(service.url, email);
  // This is refused before the code is looked up, so the code stays unused and the owner can
  // redeem it next.
  expect(await guess(code)).toBe(429);
  expect((await tryCode(code)).status).toBe(200);
  // After exactly an hour all twenty tries are dropped, since tried_at <= now - hourMs holds for
  // them.
  service.clock.time += 60 * 60_000;
  expect(await guess(await requestCode(service.url, email))).toBe(200);
});

test("nor do made-up addresses, and who has an account is let in all the same", async () => {
  await signInByCode(service.url, email);
  // One wrong try for each of twenty addresses without an account fills the count that these
  // share.
  const newcomers = Array.from({ length: 20 }, (_, number) => `new-${number}@test.example`);
  for (const newcomer of newcomers) {
    await requestCode(service.url, newcomer);
    expect(await guess("wrong", newcomer)).toBe(401);
  }
  const last = "last@test.example";
  const code = await requestCode(service.url, last);
  // Right code, no wrong try of its own, but no account either: the twenty tries of the others
  // count for it.
  expect(await guess(code, last)).toBe(429);
  // Anna has an account, so only tries at her own address would count, and there are none.
  expect(await guess(await requestCode(service.url, email))).toBe(200);
  // One of them was no guesser, but has mistyped.
  await signInByCode(service.url, String(newcomers[0]));
  // The first newcomer has an account now, so their try has left the shared count: 19 are below
  // the limit of 20.
  expect(await guess(code, last)).toBe(200);
});

test.each(["anna", "anna@test", "a\nb@test.example"])("sends no code to %j", async (address) => {
  expect((await ask(service.url, "POST /auth/send-code", { email: address })).status).toBe(400);
});

test("lets only the client's own pages sign in", async () => {
  const statusFor = async (origin: string) => {
    // Browsers send text/plain to other origins without asking first, so the service itself has to
    // refuse the request. "null" is what they send for a page without an origin of its own.
    const headers = { Origin: origin, "Content-Type": "text/plain" };
    const body = JSON.stringify({ email });
    return (await fetch(`${service.url}/auth/send-code`, { method: "POST", headers, body })).status;
  };
  const origins = [service.url, "https://app.example", "https://evil.example", "null"];
  expect(await Promise.all(origins.map(statusFor))).toEqual([200, 200, 403, 403]);
});

test("gives short-lived API tokens for a session until that one is ended", async () => {
  const { user, session } = await signInByCode(service.url, email);
  // A second session of the same user, to show that signing out ends just one.
  const other = await signInByCode(service.url, email);
  const statusOf = async (route: string, token: string) =>
    (await ask(service.url, route, null, token)).status;

  const { token } = (await ask(service.url, "GET /auth/token", null, session.token)).body;
  // The clock counts milliseconds, `exp` seconds; the 20 is SERVICE_TOKEN_SECONDS from above.
  expect(decodeJwt(token)).toMatchObject({ sub: user.id, exp: service.clock.time / 1000 + 20 });
  expect(await statusOf("GET /sync/generation", token)).toBe(200);
  // Neither kind of token stands for the other.
  expect(await statusOf("GET /sync/generation", session.token)).toBe(401);
  expect(await statusOf("GET /auth/token", token)).toBe(401);
  // At the very second of `exp` the token has ceased to hold.
  service.clock.time += 20_000;
  expect(await statusOf("GET /sync/generation", token)).toBe(401);

  expect(await statusOf("POST /auth/sign-out", session.token)).toBe(200);
  expect(await statusOf("GET /auth/token", session.token)).toBe(401);
  expect(await statusOf("GET /auth/get-session", session.token)).toBe(401);
  expect(await statusOf("GET /auth/get-session", other.session.token)).toBe(200);
});

test("lets the client's pages read its answers, failures too, and no others", async () => {
  // A page on localhost, one port above the service, counts as the client's too.
  const developmentServer = `http://localhost:${Number(new URL(service.url).port) + 1}`;
  const allows = async (Origin: string, method: string, path: string) => {
    const { headers } = await fetch(service.url + path, { method, headers: { Origin } });
    return headers.get("Access-Control-Allow-Origin") === Origin;
  };
  // Makes the request to /spaces/capacity below fail, as a page can read a failure only if that
  // carries the header too.
  await ask(service.url, "POST /dev/faults", { method: "GET", path: "/spaces/*", status: 503 });
  expect(await allows(developmentServer, "OPTIONS", "/auth/token")).toBe(true);
  expect(await allows("https://app.example", "GET", "/auth/token")).toBe(true);
  expect(await allows("https://app.example", "GET", "/spaces/capacity")).toBe(true);
  expect(await allows("https://example.org", "OPTIONS", "/auth/token")).toBe(false);
  // Even an origin that is allowed elsewhere can't read the inbox, which holds the codes.
  expect(await allows(developmentServer, "GET", "/dev/inbox")).toBe(false);
});
