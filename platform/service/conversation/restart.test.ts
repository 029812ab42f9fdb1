/*
 * Runs conversations on a test service whose database is a file, stops the service in the middle
 * of a turn or a question, and starts another on the same file. What the second one knows must
 * therefore have come from the database. Timers are manual, so the tests decide by the clock how
 * far a reply gets before the cut. The tests share the folder and the thread, which are made anew
 * for each of them. A restart exchanges `thread.service`, so code after it has to take the service
 * from there and not keep an older one.
 */
import { randomUUID } from "node:crypto";
import { existsSync, mkdirSync } from "node:fs";
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { Database } from "../database.ts";
import { signIn } from "../sync/testing.ts";
import { startTestService } from "../testing.ts";
import { TestThread } from "./testing.ts";

let folder: string;
let thread: TestThread;

/**
 * The path is the same for each call within a test, which is how a later service finds the rows of
 * the one before.
 */
const start = () => startTestService({ file: join(folder, "service.db"), timers: "manual" });

/** Closing saves nothing, so it is as good as being killed. */
async function restart() {
  await thread.service.close();
  thread.service = await start();
}

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), "chat-"));
  const service = await start();
  thread = new TestThread(service, await signIn(service.url, "anna"));
});
afterEach(async () => {
  // Closes whichever service the last restart has left, before the file that it has open is
  // removed with the folder.
  await thread.service.close();
  await rm(folder, { recursive: true });
});

test("a turn that was cut off fails with all that it had streamed, and can go on", async () => {
  // Both posts of this test carry this id, so the second one names the message that is already
  // stored.
  const userMessageId = randomUUID();
  const line = await thread.post("[mock:multi-tool]", { userMessageId });
  thread.service.clock.advance(600);
  // Waits until the client has seen the tool call, so that the restart falls between the call and
  // its result. That is why the segment of `fs` ends as an error below.
  await line.read(({ names }) => names.includes("tool_call"));
  await restart();

  // These pieces reached the client before the restart. Joined, they must equal the one text that
  // is stored under the same segment id.
  const thought = line.all("thinking").map(({ content }) => content);
  expect(thread.segmentsOf(thread.replies[0])).toMatchObject([
    { id: line.all("segment_start")[0]?.segmentId, text: thought.join("") },
    { name: "fs", status: "error" },
  ]);
  expect(thread.row).toMatchObject({ status: "error", desired_stream: "stopped" });
  // Posting the same message again neither adds a second reply nor revives the failed one. It
  // takes the resume further down to go on.
  await thread.finish(thread.post("[mock:multi-tool]", { userMessageId }));
  expect(thread.replies).toMatchObject([{ turn_outcome: "errored" }]);

  await restart();
  await thread.finish(thread.resume());
  expect(thread.replies).toMatchObject([{ turn_outcome: "completed", segment_count: 5 }]);
});

test("a text that was cut off goes on behind its last word, however often", async () => {
  await thread.post("[mock:text-only,400]");
  // Each round streams three numbers and then cuts the reply off. The second round has to go on
  // behind 6 and not behind 3, which gives "1 2 3 ", "4 5 6 " and, once time runs freely, "7 8".
  for (let restarts = 0; restarts < 2; restarts++) {
    thread.service.clock.advance(100);
    await restart();
    await thread.resume();
  }
  thread.service.clock.advance(60_000);
  expect(thread.transcript[1]).toBe("1 assistant: 1 2 3 |4 5 6 |7 8");
});

test("messages that waited, or that only sync had brought, are answered afterwards", async () => {
  await thread.post("[mock:text-only,9000]");
  await thread.post("[mock:text-only,50]");
  // This message is only uploaded, and no request ever asks for its answer.
  await thread.user.upload(thread.sending(randomUUID(), "[mock:text-only,100]"));
  thread.service.clock.advance(100);
  await restart();
  thread.service.clock.advance(60_000);
  // Nobody resumes the first reply, so it stays as it was cut off. It must not hold up the two
  // messages behind it.
  expect(thread.transcript.filter((line) => line.includes("assistant"))).toEqual([
    "1 assistant: 1 2 3 ",
    "2 assistant: 1",
    "3 assistant: 1 2",
  ]);
});

/** Nothing can be saved until it is restored. */
function fillDisk() {
  vi.spyOn(console, "error").mockReturnValue();
  // Taken before the spy is in place. Looked up inside the mock, it would be the mock itself,
  // which would call itself without end.
  const exec = Database.prototype.exec;
  return vi.spyOn(Database.prototype, "exec").mockImplementation(function (this: Database, sql) {
    // Only the commit fails. The statements before it and a rollback still reach the database, so
    // a transaction gets as far as its end and is then lost.
    if (sql === "COMMIT") throw Object.assign(new Error("disk I/O error"), { code: "ENOSPC" });
    exec.call(this, sql);
  });
}

test("on a full disk a reply streams on, and is saved with what waits behind it once there is room", async () => {
  await thread.post("[mock:text-only,100]");
  await thread.post("[mock:text-only,50]");
  // The disk fills up only after both messages have been stored.
  const disk = fillDisk();
  thread.service.clock.advance(60_000);
  // Two messages with two saved replies would make four entries.
  expect(thread.transcript).toHaveLength(2);
  disk.mockRestore();
  // Manual timers do nothing by themselves, so the service can try again only when the clock moves
  // on.
  thread.service.clock.advance(60_000);
  expect(thread.transcript.filter((line) => line.includes("assistant"))).toEqual([
    "1 assistant: 1 2",
    "2 assistant: 1",
  ]);
});

test("what a reply has streamed on a full disk outlasts a restart once there was room again", async () => {
  // "One" comes while the disk is full, which lasts until 2 seconds. "Two" follows at 5 seconds,
  // when there is room again. The restart at 12 seconds falls into the last wait, so the reply is
  // still unfinished then.
  const steps = [{ text: "One" }, { wait: 5_000 }, { text: "Two" }, { wait: 60_000 }];
  await thread.post(`/play ${JSON.stringify(steps)}`);
  const disk = fillDisk();
  thread.service.clock.advance(2_000);
  disk.mockRestore();
  thread.service.clock.advance(10_000);
  await restart();
  expect(thread.transcript[1]).toBe("1 assistant: One|Two");
});

test("a question is still open, and can be read and answered", async () => {
  const { line, toolCallId } = await thread.ask("Hello");
  await restart();
  // Watches from the point that the old line had reached. The new service sends whole segments
  // where the old one had announced their start, but under the same ids.
  const again = await (await thread.watch(line.cursor)).read();
  expect(again.all("segment").map(({ id }) => id)).toEqual(
    line.all("segment_start").map(({ segmentId }) => segmentId),
  );
  expect(again.all("tool_action_required")).toEqual(line.all("tool_action_required"));

  await thread.finish(thread.resume({ toolCallId, elementId: "approve" }));
  expect(thread.replies).toMatchObject([{ turn_outcome: "completed", segment_count: 5 }]);
});

test("the time of a question runs on", async () => {
  await thread.ask("[mock:approval,90000]");
  await restart();
  // Nobody answers the question. Passing time alone has to settle it, although another service had
  // asked it.
  thread.service.clock.advance(150_000);
  expect(thread.transcript.at(-1)).toContain("The decision was cancel.");
});

test("a message of somebody who may not reach computers still counts as such", async () => {
  const { service, user } = thread;
  const checkout = join(folder, "computers", "office", user.spaceId, "app");
  mkdirSync(checkout, { recursive: true });
  const space_ids = JSON.stringify([user.spaceId]);
  service.writeRow("computers", "office", { space_ids, connection_state: "online" });
  service.writeRow("drive_items", "app", {
    space_id: user.spaceId,
    type: "app",
    name: "app",
    checkout_computer_id: "office",
    checkout_path: checkout,
  });
  // A message whose played answer does nothing but write an empty file, so the file on the disk
  // shows whether the tool was let through.
  const writing = (path: string) => {
    const input = { action: "write", containerId: "app", path, content: "" };
    return `/play ${JSON.stringify([{ tool: "fs", input }])}`;
  };
  // As through a tunnel.
  const askFromOutside = (route: string, body: object) =>
    thread.request(route, body, "application/json", { "X-Forwarded-For": "203.0.113.7" });

  // A long reply keeps the next three messages waiting until the restart. The service that answers
  // them has not seen their requests, so it can only know from what was stored which of them came
  // from outside.
  await thread.post("[mock:text-only,9000]");
  await thread.post(writing("posted-here"));
  const post = { threadId: thread.id, spaceId: user.spaceId, userMessageId: randomUUID() };
  await askFromOutside("POST /chat/stream", { ...post, content: writing("posted-outside") });
  const ops = thread.sending(randomUUID(), writing("uploaded-outside"));
  await askFromOutside("POST /sync", { ops });
  await restart();
  thread.service.clock.advance(60_000);
  // The messages from outside are answered as well. Only their writing is refused, as the missing
  // files show.
  expect(thread.replies).toHaveLength(4);
  const written = ["posted-here", "posted-outside", "uploaded-outside"];
  expect(written.filter((path) => existsSync(join(checkout, path)))).toEqual(["posted-here"]);
});
