import { randomUUID } from "node:crypto";
import { afterEach, beforeEach, expect, test } from "vitest";
import { type JsonRecord, streamStillActiveText } from "#shared/types/chat.ts";
import type { TestService } from "../contract.ts";
import { signIn } from "../sync/testing.ts";
import { startTestService } from "../testing.ts";
import { type TestLine, TestThread } from "./testing.ts";

let service: TestService;
let thread: TestThread;

beforeEach(async () => {
  service = await startTestService({ timers: "manual" });
  thread = new TestThread(service, await signIn(service.url, "anna"));
});
afterEach(() => service.close());

const sequencesOf = (line: TestLine) => line.numbered.map(({ sequence }) => sequence);

/** The segments that a reader of these events has. */
function streamedSegments({ events }: TestLine): JsonRecord[] {
  const segments: JsonRecord[] = [];
  for (const { event, data } of events) {
    if (event === "segment_start") {
      segments.push({ id: data.segmentId, order: data.order, type: data.type });
    }
    const segment = segments[data.order as number] ?? {};
    if (["text", "thinking", "summary"].includes(event)) {
      segment.text = `${segment.text ?? ""}${data.content}`;
    }
    if (event === "tool_call") {
      Object.assign(segment, { toolCallId: data.id, name: data.name, input: data.input });
    }
    if (event === "tool_result") segment.status = data.status;
  }
  return segments;
}

test("a post is answered with the events of its turn, and the rows follow them", async () => {
  const userMessageId = randomUUID();
  const startedAt = service.clock.time;
  const line = await thread.post("[mock:text-only,150] Count for me", { userMessageId });
  await line.read(({ names }) => names.includes("active_turn"));
  expect(thread.row).toMatchObject({
    status: "streaming",
    desired_stream: "running",
    oldest_turn_order: 1,
    newest_turn_order: 1,
    last_message_role: "user",
  });

  await thread.finish(line);
  expect(line.names.join(" ")).toBe(
    "connected model active_turn segment_start text text text done",
  );
  expect(sequencesOf(line)).toEqual([0, 1, 2, 3, 4]);
  expect(line.all("text").map(({ deltaIndex }) => deltaIndex)).toEqual([0, 1, 2]);
  expect(line.all("segment_start")[0]?.spaceId).toBe(thread.user.spaceId);
  expect(thread.messages).toMatchObject([
    { id: userMessageId, global_message_order: 1, turn_order: 1, seen_at: startedAt },
    {
      id: line.all("active_turn")[0]?.assistantMessageId,
      user_id: thread.user.userId,
      global_message_order: 2,
      turn_order: 1,
      reply_to_message_id: userMessageId,
      segment_count: 1,
      model_id: line.all("model")[0]?.modelId,
      duration_ms: 150,
      finished_at: startedAt + 150,
      turn_outcome: "completed",
    },
  ]);
  expect(thread.row).toMatchObject({
    status: "idle",
    desired_stream: "stopped",
    title: "[mock:text-only,150] Count for me",
    last_message_preview: "1 2 3",
    last_message_role: "assistant",
  });
});

test.each([
  ["[mock:text-only,8000]", 0],
  ["[mock:multi-tool]", 2],
  ["[mock:many-tools,200,0]", 200],
  ["[mock:many-segments,7]", 3],
  ["[mock:rate,500,2]", 10],
  ["[mock:poster]", 1],
  ["[mock:live-session]", 2],
  ["[mock:doc-shapes]", 5],
])("the saved reply to %s is the streamed one, with %i calls", async (message, calls) => {
  const line = await thread.finish(thread.post(message));
  const saved = thread.segmentsOf(thread.replies[0]);
  expect(saved).toMatchObject(streamedSegments(line));
  expect(sequencesOf(line)).toEqual(line.numbered.map((_, index) => index));
  expect(line.all("tool_result")).toHaveLength(calls);
  expect(saved.filter(({ is_recent }) => is_recent)).toEqual(saved.slice(-80));

  const numbers = saved.flatMap(({ text = "" }) => String(text).match(/\d+/g) ?? []).map(Number);
  expect(numbers).toEqual(numbers.map((_, index) => index + 1));
  const inputs = line.all("tool_input_delta").map(({ delta }) => delta);
  const wholeInputs = line.all("tool_call").map(({ input }) => JSON.stringify(input));
  expect(inputs.join("")).toBe(wholeInputs.join(""));
});

test("a turn goes on without its reader, who gets the rest by a watch", async () => {
  const first = await thread.post("[mock:text-only,300]");
  service.clock.advance(60);
  await first.read(({ text }) => text === "1 2 ");
  await first.drop();
  service.clock.advance(100);

  const rest = await thread.finish(thread.watch(first.cursor));
  expect(rest.names.slice(3).join(" ")).toBe("replay text text replay text text done");
  expect(rest.text).toBe("3 4 5 6");
  // A numbered one would be taken for a repeat.
  expect((await (await thread.watch(rest.cursor)).read()).all("done")).toEqual([
    { messageId: thread.replies[0]?.id },
  ]);
});

test.each(["", "afterEpoch=unknown&afterSequence=3"])(
  "a watch with the cursor '%s' begins at the user's message",
  async (cursor) => {
    await thread.post("[mock:text-only,200]");
    service.clock.advance(60);
    const line = await thread.finish(thread.watch(cursor));
    expect(line.all("user_message")).toMatchObject([{ content: "[mock:text-only,200]" }]);
    expect(line.text).toBe("1 2 3 4");
    expect((await thread.watch(cursor)).response.status).toBe(404);
  },
);

test("the events of a turn are kept for five minutes", async () => {
  const userMessageId = randomUUID();
  const post = async () => (await thread.post("[mock:text-only,100]", { userMessageId })).read();
  const { cursor } = await thread.finish(thread.post("[mock:text-only,100]", { userMessageId }));

  service.clock.advance(4 * 60_000);
  const again = await post();
  expect(again.names.slice(3).join(" ")).toBe("replay segment_start text text replay done");
  service.clock.advance(100);
  expect((await post()).names).toEqual(["done"]);
  expect((await thread.watch(cursor)).response.status).toBe(404);
  expect(thread.replies).toHaveLength(1);
});

test("messages wait for the turn before them, and a reader of that one finds the next", async () => {
  const first = await thread.post("[mock:text-only,100]");
  const second = await (await thread.post("[mock:text-only,200]")).read();
  const third = await thread.post("[mock:text-only,50]", {}, "application/json");
  expect(second.events).toEqual([{ event: "error", data: { text: streamStillActiveText } }]);
  expect(third.response.status).toBe(202);
  expect(thread.messages.map(({ seen_at }) => seen_at !== null)).toEqual([true, false, false]);

  service.clock.advance(100);
  await first.read();
  expect((await thread.finish(thread.watch(first.cursor))).text).toBe("1 2 3 4");
  expect(thread.transcript.filter((line) => line.includes("assistant"))).toEqual([
    "1 assistant: 1 2",
    "2 assistant: 1 2 3 4",
    "3 assistant: 1",
  ]);
});

test.each([
  ["repeat", [0, 1, 2, 2, 3, 4, 5]],
  ["swap", [0, 1, 3, 2, 4, 5]],
  ["skip", [0, 1, 3, 4, 5]],
  ["cut", [0, 1]],
  ["garbage", [0, 1, 2, 3, 4, 5]],
])("the fault %s happens once", async (fault, sequences) => {
  const post = () => thread.post(`[mock:text-only,200] [mock:${fault},2]`, { userMessageId });
  const userMessageId = randomUUID();
  const line = await thread.finish(post());
  expect(sequencesOf(line)).toEqual(sequences);
  expect(line.isCut).toBe(fault === "cut");
  expect(line.names.includes("segment")).toBe(fault === "garbage");
  expect(sequencesOf(await thread.finish(post()))).toEqual([0, 1, 2, 3, 4, 5]);
});

test("a quiet line gets comments, and a silent one nothing", async () => {
  const line = await thread.post("[mock:many-tools,1,20000] [mock:silent,5,50000]");
  service.clock.advance(15_000);
  await line.read(({ names }) => names.includes(":"));
  service.clock.advance(5_000);
  await line.read(({ names }) => names.includes("tool_result"));

  const reading = line.read();
  service.clock.advance(49_999);
  // A request and its answer take longer than any event that is on its way.
  await thread.stop();
  expect(line.names.at(-1)).toBe("tool_result");
  service.clock.advance(1);
  await reading;
  expect(line.names.at(-1)).toBe("done");
});

test("a turn that breaks off fails, and goes on when it is resumed", async () => {
  const first = await thread.finish(thread.post("[mock:mid-disconnect,3]"));
  expect([first.text, first.isCut]).toEqual(["1 2 3", true]);
  const end = await (await thread.watch(first.cursor)).read();
  const error = { code: "unexpected", text: "The reply broke off." };
  expect([end.all("stream_error"), end.all("done")]).toMatchObject([[error], [{ error }]]);
  expect(thread.row).toMatchObject({ status: "error", error_text: error.text });
  expect(thread.replies).toMatchObject([{ turn_outcome: "errored" }]);

  expect((await thread.finish(thread.resume())).text).toBe("4 5 6 7 8");
  expect(thread.replies).toMatchObject([{ turn_outcome: "completed", segment_count: 2 }]);
  expect(thread.row).toMatchObject({ status: "idle", error_text: null });
  expect((await thread.finish(thread.resume())).names).toEqual(["done"]);
});
