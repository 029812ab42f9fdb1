import { request } from "node:http";
import { afterEach, beforeEach, expect, test } from "vitest";
import type { TestService } from "../contract.ts";
import { signIn, type TestUser } from "../sync/testing.ts";
import { startTestService } from "../testing.ts";
import type { Fault } from "./faults.ts";

let service: TestService;
let anna: TestUser;

beforeEach(async () => {
  service = await startTestService();
  anna = await signIn(service.url, "anna");
});
afterEach(() => service.close());

async function setFault(fault: Fault) {
  const body = JSON.stringify(fault);
  const answer = await fetch(`${service.url}/dev/faults`, { method: "POST", body });
  expect(answer.status).toBe(200);
}

function settings(locale: string) {
  const data = { user_id: anna.userId, locale };
  return [{ table: "settings", op: "PUT" as const, id: crypto.randomUUID(), data }];
}

async function savedLocale() {
  const follower = await anna.follow({ user_settings: {} });
  await follower.caughtUp();
  follower.leave();
  return follower.rowsOf("user_settings")[0]?.locale;
}

test.each([
  ["localhost:1", undefined, 200],
  ["127.0.0.1:1", "http://127.0.0.1:1", 200],
  ["localhost:1", "http://localhost:2", 403],
  ["localhost:1", "https://evil.example", 403],
  ["evil.example", undefined, 403],
  ["localhost.evil.example:1", undefined, 403],
])("answers a request to %s from %s with %i", async (host, origin, expected) => {
  const headers = { Host: host, ...(origin && { Origin: origin }) };
  const status = await new Promise((resolve) => {
    request(`${service.url}/dev/inbox`, { headers }, (answer) => {
      expect(Object.keys(answer.headers).join()).not.toContain("access-control");
      resolve(answer.resume().statusCode);
    }).end();
  });
  expect(status).toBe(expected);
});

test("lets nobody else read codes, or sign in without one, but answers their programs and links", async () => {
  const statusOf = async (path: string, headers = {}) =>
    (await fetch(service.url + path, { headers })).status;
  const statuses = {
    "/dev/inbox": [200, 403],
    "/fake-providers/google/keys": [200, 403],
    "/fake-providers/apple/keys": [200, 403],
    "/dev/proof/text": [200, 200],
    "/fake-providers/connections/none": [410, 410],
  };
  for (const [path, expected] of Object.entries(statuses)) {
    const forwarded = { "X-Forwarded-For": "203.0.113.7" };
    const found = [await statusOf(path), await statusOf(path, forwarded)];
    expect(found, path).toEqual(expected);
  }
});

test("gives the next answers a status, and carries nothing out", async () => {
  await setFault({ method: "POST", path: "/*", delayMs: 1 });
  await setFault({ method: "POST", path: "/sync", status: 503, times: 2 });
  await expect(anna.upload(settings("de"))).rejects.toThrow("503");
  await expect(anna.upload(settings("fr"))).rejects.toThrow("503");
  expect(await savedLocale()).toBeUndefined();
  expect(await anna.upload(settings("it"))).toMatchObject({ ok: true });
});

test("loses answers after it did what was asked, until the route is mended", async () => {
  await setFault({ method: "POST", path: "/sy*", lose: true });
  await expect(anna.upload(settings("de"))).rejects.toThrow("fetch failed");
  expect(await savedLocale()).toBe("de");
  await setFault({ method: "POST", path: "/*", times: 0 });
  expect(await anna.upload(settings("it"))).toMatchObject({ ok: true });
});

test("holds answers back until their time or the route's mending", async () => {
  await setFault({ method: "POST", path: "/*", delayMs: 3_600_000 });
  const answer = anna.upload(settings("de"));
  const follower = await anna.follow({ user_settings: {} });
  await follower.until(() => follower.rowsOf("user_settings").length === 1);
  await setFault({ method: "POST", path: "/*", times: 0 });
  expect(await answer).toMatchObject({ ok: true });
});

test("cuts the connections of engines and refuses new ones", async () => {
  const follower = await anna.follow({ user_settings: {} });
  await follower.caughtUp();
  await setFault({ method: "GET", path: "/sync/*", status: 503 });
  expect(await follower.closed).toBe(1006);
  await expect(anna.follow({})).rejects.toThrow("503");

  await setFault({ method: "GET", path: "/sync/*", delayMs: 3_600_000 });
  const late = anna.follow({ user_settings: {} });
  await new Promise(setImmediate);
  await setFault({ method: "GET", path: "/sync/*", times: 0 });
  await (await late).caughtUp();
});
