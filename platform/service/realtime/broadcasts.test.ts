import { randomUUID } from "node:crypto";
import { EventSourceParserStream } from "eventsource-parser/stream";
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
  [anna, ben] = await Promise.all([signIn(service.url, "anna"), signIn(service.url, "ben")]);
  await ask(service.url, "POST /dev/spaces", { email: ben.email, spaceId: anna.spaceId });
});
afterEach(() => service.close());

function subscribe(token: string, spaceId = anna.spaceId) {
  return fetch(`${service.url}/spaces/${spaceId}/broadcast/subscribe?token=${token}`);
}

/** Answers how to read the next event; that gives null when the stream has ended. */
async function listen({ token }: TestUser, spaceId?: string) {
  const { body } = await subscribe(token, spaceId);
  const events = body
    ?.pipeThrough(new TextDecoderStream())
    .pipeThrough(new EventSourceParserStream())
    .getReader();
  const next = async () => {
    const { event, data } = (await events?.read())?.value ?? {};
    return data ? { event, ...JSON.parse(JSON.parse(data)) } : null;
  };
  expect(await next()).toEqual({ event: "connected" });
  return next;
}

function push(spaceId = anna.spaceId) {
  const event = { spaceId, event: "fs:invalidate", payload: { containerId: "c" } };
  return ask(service.url, "POST /dev/push", event);
}

test("pushes what has changed of a row, once for a request", async () => {
  const next = await listen(ben);
  const id = randomUUID();
  const item = { table: "drive_items", id };
  const data = { space_id: anna.spaceId, path: "a", type: "folder" };
  await anna.upload([
    { ...item, op: "PUT", data },
    { ...item, op: "PATCH", data: { path: "b" } },
  ]);
  expect(await next()).toMatchObject({
    event: "db:changes",
    ops: [{ ...item, op: "insert", row: { ...data, path: "b" } }],
  });

  await anna.upload([{ ...item, op: "PATCH", data: { path: "b" } }]);
  await anna.upload([{ ...item, op: "PATCH", data: { path: "c", type: "folder", updated_at: 7 } }]);
  expect((await next()).ops).toEqual([
    { ...item, op: "update", changes: { path: "c", updated_at: 7 }, updatedAt: 7 },
  ]);
  // In the page it takes the place of the push before.
  await anna.upload([{ ...item, op: "PATCH", data: { name: "C", updated_at: 8 } }]);
  expect((await next()).ops).toMatchObject([{ changes: { path: "c", name: "C" }, updatedAt: 8 }]);
  service.clock.time += 30_000;
  await anna.upload([{ ...item, op: "PATCH", data: { name: "D" } }]);
  expect((await next()).ops[0].changes).not.toHaveProperty("path");
  service.writeRow("drive_items", id, null);
  expect((await next()).ops).toEqual([{ ...item, op: "delete" }]);
});

test("keeps a user's rows from others, a space's from other spaces, unsynced columns and segments from all", async () => {
  const [annas, bens, bensOwn] = [
    await listen(anna),
    await listen(ben),
    await listen(ben, ben.spaceId),
  ];
  const space_id = anna.spaceId;
  service.writeRow("settings", "settings", { user_id: anna.userId });
  service.writeRow("threads", "thread", { space_id, user_id: anna.userId });
  service.writeRow("segments", "segment", { space_id, user_id: anna.userId });
  service.writeRow("deploy_jobs", "job", { space_id, logs: "secret" });
  await push(ben.spaceId);

  const received = [await annas(), await annas(), await annas()];
  expect(received.map(({ ops }) => ops[0].id)).toEqual(["settings", "thread", "job"]);
  expect(JSON.stringify(received)).not.toContain("secret");
  expect(await bens()).toMatchObject({ ops: [{ id: "job" }] });
  expect(await bensOwn()).toEqual({ event: "fs:invalidate", containerId: "c" });
});

test.each<[string, () => unknown, number]>([
  [
    "membership",
    () => ask(service.url, "DELETE /dev/spaces", { email: ben.email, spaceId: anna.spaceId }),
    404,
  ],
  ["token", () => (service.clock.time += 15 * 60_000), 401],
  [
    "route",
    () => ask(service.url, "POST /dev/faults", { method: "GET", path: "/spaces/*", status: 503 }),
    503,
  ],
])("ends a stream with its %s", async (_name, end, status) => {
  const next = await listen(ben);
  await end();
  await push();
  expect(await next()).toBeNull();
  expect((await subscribe(ben.token)).status).toBe(status);
});
