import { afterEach, beforeEach, expect, test } from "vitest";
import type { TestService } from "../contract.ts";
import { signIn, type TestUser } from "../sync/testing.ts";
import { ask } from "../test-requests.ts";
import { startTestService } from "../testing.ts";

let service: TestService;
let anna: TestUser;
let ben: TestUser;

beforeEach(async () => {
  service = await startTestService();
  [anna, ben] = [await signIn(service.url, "anna"), await signIn(service.url, "ben")];
});
afterEach(() => service.close());

function askFor(route: string, by = anna, { spaceId } = anna) {
  const [verb, path] = route.split(" ");
  const query = verb === "GET" ? `?spaceId=${spaceId}` : "";
  const body = query ? null : { name: " Nightly import ", spaceId };
  return ask(service.url, `${verb} /api-keys${path}${query}`, body, by.token);
}

async function createKey() {
  const { id } = (await askFor("POST ")).body;
  return { id: String(id), key: String((await askFor(`GET /${id}/plaintext`)).body.key) };
}

async function statusFor(
  key: string,
  route = `GET /spaces/${anna.spaceId}/fs/tree?containerId=main`,
) {
  return (await ask(service.url, route, null, key)).status;
}

test("a key reads the files of its space, and does nothing else", async () => {
  const { key } = await createKey();
  expect(key).toMatch(/^tovane_[\w-]{43}$/);
  expect(await statusFor(key)).toBe(200);
  for (const route of [
    `GET /spaces/${ben.spaceId}/fs?containerId=main`,
    `GET /spaces/${anna.spaceId}/fsx`,
    `GET /spaces/${anna.spaceId}/fs/../secrets/x/reveal`,
    `POST /spaces/${anna.spaceId}/fs/purge`,
    "GET /account/avatar",
  ]) {
    expect([route, await statusFor(key, route)]).toEqual([route, 403]);
  }
  expect(await statusFor(`${key.slice(0, -1)}.`)).toBe(401);
});

test("a key ends at once when it is deactivated, expired or deleted, but not with its maker", async () => {
  await ask(service.url, "POST /dev/spaces", { email: ben.email, spaceId: anna.spaceId });
  const { id } = (await askFor("POST ", ben)).body;
  const { key } = (await askFor(`GET /${id}/plaintext`)).body;
  await ask(service.url, "DELETE /dev/spaces", { email: ben.email, spaceId: anna.spaceId });
  expect(await statusFor(key)).toBe(200);
  await askFor(`POST /${id}/deactivate`);
  expect(await statusFor(key)).toBe(401);
  await askFor(`POST /${id}/activate`);
  expect(await statusFor(key)).toBe(200);
  service.writeRow("api_keys", id, { expires_at: service.clock.time });
  expect(await statusFor(key)).toBe(401);
  service.writeRow("api_keys", id, { expires_at: null });
  expect((await askFor(`DELETE /${id}`)).status).toBe(200);
  expect(await statusFor(key)).toBe(401);
});

test("strangers learn nothing of a key, and neither rows nor browsers keep it", async () => {
  const { id, key } = await createKey();
  for (const route of [`GET /${id}/plaintext`, `POST /${id}/deactivate`, `DELETE /${id}`]) {
    for (const space of [anna, ben]) {
      expect((await askFor(route, ben, space)).status).toBe(404);
    }
  }
  const answer = await fetch(`${service.url}/api-keys/${id}/plaintext?spaceId=${anna.spaceId}`, {
    headers: { Authorization: `Bearer ${anna.token}` },
  });
  expect(answer.headers.get("Cache-Control")).toBe("no-store");
  const stored = ["api_keys", "api_key_hashes"].flatMap((name) =>
    service.select(`SELECT * FROM ${name}`),
  );
  expect(stored).toMatchObject([{ name: "Nightly import", key_encrypted: null }, { key_id: id }]);
  expect(JSON.stringify(stored)).not.toContain(key);
});
