/*
 * Tests the local copy of a live reply against a real runtime with a sync engine for Node: who may
 * overwrite the copy, and when it is deleted. Each test gets a fresh engine and mirror. They share
 * one reply "a" in thread "t", written through the helper and then inspected with plain SQL or
 * through the mirror.
 */
import { afterEach, beforeEach, expect, test } from "vitest";
import { createSyncEngineTwin } from "#platform/sync-engine/node/twin.ts";
import { until } from "#platform/sync-engine/testing.ts";
import type { AppRuntime } from "../../../app-runtime.ts";
import { testRuntime } from "../../../testing.ts";
import { StreamCursor } from "../protocol/stream-cursor.ts";
import { LocalMessageCacheEvictor } from "./local-message-cache-evictor.ts";
import { StreamMirror } from "./stream-mirror.ts";

let runtime: AppRuntime;
let mirror: StreamMirror;

beforeEach(async () => {
  const engine = createSyncEngineTwin();
  const session = { activeSession: { type: "user" as const, userId: "anna", email: "" } };
  runtime = testRuntime({ session }, { loadSyncEngine: async () => engine });
  await runtime.db.openLocal();
  mirror = new StreamMirror(runtime.db);
});

afterEach(() => runtime.db.resetEngine());

/**
 * Epoch, message and order stay the same from call to call, so a later write replaces the one
 * segment, and lastSequence alone decides which write is behind.
 */
function write(content: string, lastSequence = 0, isResumable = true) {
  const message = { id: "a", threadId: "t", spaceId: "s", userId: "u", userMessageId: "q" };
  const cursor = { ...new StreamCursor().snapshot(), epochId: "e", messageId: "a" };
  const segments = [{ type: "text" as const, content, order: 0 }];
  return mirror.writeMirror({ ...message, modelId: null }, segments, {
    ...cursor,
    lastSequence,
    isResumable,
  });
}

const run = (sql: string) => runtime.db.execute(sql);
/**
 * One write makes two rows, a message and its segment, so 2 means a whole copy and 0 means that
 * neither part is left over.
 */
const countCopies = async () =>
  (await run("SELECT id FROM streaming_messages UNION ALL SELECT id FROM streaming_segments")).rows
    .length;

async function saveReply() {
  await run("INSERT INTO messages (id, thread_id) VALUES ('a', 't')");
  await run("INSERT INTO segments (id, message_id) VALUES ('s', 'a')");
}

test("a window that is behind leaves the copy of the one ahead alone", async () => {
  expect(await mirror.loadLocalCopy("t")).toBeNull();
  await write("1 ", 1);
  await write("1 2 3 ", 3);
  // Sequence 2 is behind the saved 3 of the same epoch, so the whole write is turned down, its
  // text included.
  expect(await write("1 2 ", 2)).toBe(false);
  expect(await mirror.loadLocalCopy("t")).toMatchObject({
    message: { id: "a", reply_to_message_id: "q", segments: [{ content: "1 2 3 ", order: 0 }] },
    cursor: { lastSequence: 3 },
  });
  await write("1 2 3 4 5", 4, false);
  expect((await mirror.loadLocalCopy("t"))?.cursor).toBeNull();
});

// A saved copy goes once its thread is idle and stopped. An unsaved one has an hour: 59 minutes is
// within it, 60 is not, but a streaming thread keeps even that copy.
test.each([
  ["streaming", "running", true, 0, true],
  ["awaiting_action", "running", true, 0, true],
  ["idle", "stopped", true, 0, false],
  ["idle", "stopped", false, 59, true],
  ["idle", "running", false, 60, false],
  ["streaming", "running", false, 60, true],
])(
  "a copy in a thread %s and %s, saved: %s, %i minutes old, stays: %s",
  async (status, intent, isSaved, minutes, stays) => {
    await run(
      `INSERT INTO threads (id, status, desired_stream) VALUES ('t', '${status}', '${intent}')`,
    );
    await write("Hello");
    await run(`UPDATE streaming_messages SET created_at = created_at - ${minutes * 60_000}`);
    if (isSaved) await saveReply();
    await new LocalMessageCacheEvictor(runtime).evictAll();
    expect(await countCopies()).toBe(stays ? 2 : 0);
    // The cursor has a rule of its own: a thread that awaits an action keeps its copy and still
    // loses its cursor.
    expect((await mirror.loadCursor("t")) !== null).toBe(status === "streaming");
  },
);

// Nothing calls evictAll after the reply is saved, so the query that init watches has to notice
// it.
test("a copy goes as its saved reply comes", async () => {
  const evictor = new LocalMessageCacheEvictor(runtime);
  evictor.init();
  await write("Hello");
  await saveReply();
  await until(async () => (await countCopies()) === 0);
  evictor.close();
});
