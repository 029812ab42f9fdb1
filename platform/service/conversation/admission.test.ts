/*
 * Checks when a message gets a turn, whether it comes by a post to the chat stream, by a sync
 * upload, or by both in some order. A new service, user and thread are made before each test, and
 * the clock is manual, so a test decides how much time lies between two steps. Most tests perform
 * their steps, let a minute pass so that anything wrongly started would show up, and then compare
 * the transcript, the outcomes of the turns and the thread's row.
 */
import { randomUUID } from "node:crypto";
import { afterEach, beforeEach, describe, expect, test } from "vitest";
import { cancelledText } from "#shared/types/chat.ts";
import type { TestService } from "../contract.ts";
import { signIn, type TestUser } from "../sync/testing.ts";
import { startTestService } from "../testing.ts";
import { TestThread } from "./testing.ts";

/**
 * The short one is answered with "1 2". The long one is still being answered when a test lets a
 * few hundred milliseconds pass, which leaves room for a Stop, but it ends within a minute.
 */
const short = "[mock:text-only,100]";
const long = "[mock:text-only,30000]";

let service: TestService;
let anna: TestUser;
let thread: TestThread;
/**
 * The id of the message under test. Sending it again by any way means the same message, not a new
 * one.
 */
let id: string;

beforeEach(async () => {
  service = await startTestService({ timers: "manual" });
  anna = await signIn(service.url, "anna");
  thread = new TestThread(service, anna);
  id = randomUUID();
});
afterEach(() => service.close());

const outcomes = () => thread.replies.map(({ turn_outcome }) => turn_outcome);
/**
 * Makes one post to the chat stream fail with this status; the one after it goes through again.
 */
const failNextPost = (status: number) =>
  thread.request("POST /dev/faults", { method: "POST", path: "/chat/stream", status, times: 1 });

describe("a message is answered once", () => {
  // Each word is a step, taken from left to right. "upload wait" has no post at all, so sync alone
  // must be enough to get an answer.
  test.each([
    "post upload",
    "post wait upload",
    "upload post",
    "upload wait",
    "upload wait post",
    "post post upload post wait upload post",
    "upload fail wait",
    "refuse upload wait post",
  ])("by %s", async (order) => {
    const post = () => thread.post(short, { userMessageId: id });
    // Built once, so a repeated upload brings the very same operations again.
    const ops = [thread.put(), ...thread.sending(id, short)];
    const steps: Record<string, () => unknown> = {
      post,
      upload: () => anna.upload(ops),
      wait: () => service.clock.advance(10 * 60_000),
      // After a 503, an uploaded message is still answered by waiting. After a 429 it takes
      // another request, which is why the last case ends with a post.
      fail: () => failNextPost(503).then(post),
      refuse: () => failNextPost(429).then(post),
    };
    for (const step of order.split(" ")) await steps[step]?.();
    // Lets a running reply end, and would also bring out a second one.
    service.clock.advance(60_000);

    expect(thread.transcript).toEqual([`1 user: ${short}`, "1 assistant: 1 2"]);
    expect(thread.messages[0]).toMatchObject({
      global_message_order: 1,
      seen_at: expect.any(Number),
    });
    expect(thread.segmentsOf(thread.messages[0])).toMatchObject([{ turn_order: 1, is_recent: 1 }]);
    expect(thread.row).toMatchObject({
      title: short,
      status: "idle",
      desired_stream: "stopped",
      newest_turn_order: 1,
      last_message_preview: "1 2",
      sidebar_slot: 1,
    });
  });

  test("3 s after sync has brought it ready", async () => {
    // While its status is "uploading" the message is not started, however long it waits: a minute
    // passes and the thread has no status yet.
    await anna.upload([thread.put(), ...thread.sending(id, short, { send_status: "uploading" })]);
    service.clock.advance(60_000);
    expect(thread.row).toMatchObject({ status: null, desired_stream: "stopped" });

    const ready = { table: "messages", op: "PATCH", id, data: { send_status: "ready" } } as const;
    await anna.upload([thread.patch({ desired_stream: "running" }), ready]);
    // The 3 s count from the sync that made the message ready, not from its first upload a minute
    // ago: nothing at 2,999 ms, streaming at 3,000 ms.
    service.clock.advance(2_999);
    expect(thread.row?.status).toBe(null);
    service.clock.advance(1);
    expect(thread.row?.status).toBe("streaming");
  });

  test("when sync brings it shortly before another turn ends", async () => {
    await thread.post(short);
    // Comes while the first message is being answered. Both turns must complete, so the end of the
    // first may not swallow the second.
    await anna.upload(thread.sending(id, short).slice(1));
    service.clock.advance(60_000);
    expect(outcomes()).toEqual(["completed", "completed"]);
  });

  test.each(["before", "after"])("only by a rerun, if uploaded %s its refusal", async (when) => {
    const upload = () => anna.upload([thread.put(), ...thread.sending(id, short)]);
    if (when === "before") await upload();
    await failNextPost(429);
    const refused = await thread.request("POST /chat/stream", {
      threadId: thread.id,
      userMessageId: id,
    });
    expect(await refused.json()).toMatchObject({ code: "rate_limited" });
    if (when === "after") await upload();
    service.clock.advance(60_000);
    // A refusal also holds back the start through sync, no matter which of the two came first. The
    // user has to ask again.
    expect([outcomes(), thread.row?.desired_stream]).toEqual([[], "stopped"]);

    // The second press gets the text of the reply that is already there. It starts no further
    // turn, as the single outcome below shows.
    for (let press = 0; press < 2; press++) {
      expect((await thread.finish(thread.post("", { rerunMessageId: id }))).text).toBe("1 2");
    }
    expect(outcomes()).toEqual(["completed"]);
  });

  test("also when a rerun replaces its failed reply", async () => {
    await thread.finish(thread.post("[mock:mid-disconnect,2]", { userMessageId: id }));
    // Kept before the rerun, because the failed reply is gone from the thread afterwards and its
    // segments could not be looked up.
    const [failed] = thread.replies;
    await thread.post("", { rerunMessageId: id });
    await thread.post("", { rerunMessageId: id });
    service.clock.advance(60_000);
    expect(thread.replies).toMatchObject([{ reply_to_message_id: id }]);
    expect(thread.segmentsOf(failed)).toEqual([]);
  });
});

describe("a Stop", () => {
  // A Stop as sync brings it, in contrast to `thread.stop()`, which sends a request.
  const uploadStop = () => anna.upload([thread.patch({ desired_stream: "stopped" })]);

  test("saves the reply as far as it was streamed, with the open call cancelled", async () => {
    const line = await thread.post("[mock:many-tools,30,600]");
    service.clock.advance(1_500);
    await thread.stop();
    const saved = thread.segmentsOf(thread.replies[0]);
    // Two calls had ended after 1,500 ms and the third was open, so that one is saved as an error.
    expect(saved.map(({ status }) => status)).toEqual(["success", "success", "error"]);
    expect(saved[2]?.errorText).toBe(cancelledText);
    expect(thread.row).toMatchObject({ status: "idle", desired_stream: "stopped" });

    await thread.finish(line);
    // Whoever still reads the stream learns the same as the database holds: the third call is
    // cancelled, and no fourth segment begins.
    expect(line.all("tool_result")[2]).toMatchObject({ status: "error", content: cancelledText });
    expect([line.all("segment_start").length, outcomes()]).toEqual([3, ["stopped"]]);
  });

  test.each(["request", "upload", "request upload", "upload request"])(
    "by %s ends one turn, and not the one that waited",
    async (order) => {
      await thread.post(long);
      // Waits behind the first message, whose turn is still running.
      await thread.post(long, {}, "application/json");
      for (const way of order.split(" ")) {
        service.clock.advance(100);
        await (way === "request" ? thread.stop() : uploadStop());
      }
      // One press that arrives both by request and by upload still counts once. The thread wants
      // to run on, because the second message has yet to be answered.
      expect(thread.row?.desired_stream).toBe("running");
      service.clock.advance(60_000);
      expect(outcomes()).toEqual(["stopped", "completed"]);
    },
  );

  test("that is uploaded late leaves a later message alone", async () => {
    await anna.upload([thread.put()]);
    // Made 100 ms before the message is posted, but uploaded after it. It may only hold for what
    // was there when it was pressed.
    const stop = thread.patch({ desired_stream: "stopped" });
    service.clock.advance(100);
    await thread.post(long);
    await anna.upload([stop]);
    expect(thread.row).toMatchObject({ status: "streaming", desired_stream: "running" });
  });

  test("pressed offline keeps its message from starting, but not the next", async () => {
    await anna.upload([thread.put(), ...thread.sending(id, long)]);
    // Well within the 3 s that an uploaded message waits, so the Stop meets it before its turn has
    // begun. It keeps its place as number 1 and gets no reply.
    service.clock.advance(100);
    await uploadStop();
    await anna.upload(thread.sending(randomUUID(), short));
    service.clock.advance(60_000);
    expect(thread.transcript).toEqual([`1 user: ${long}`, `2 user: ${short}`, "2 assistant: 1 2"]);
  });
});

describe("an edit", () => {
  const edited = `${short} edited`;
  const afterEdit = [
    `1 user: ${short}`,
    "1 assistant: 1 2",
    `2 user: ${edited}`,
    "2 assistant: 1 2",
  ];
  let oldId: string;

  // Three finished turns, of which the second is to be edited. The edit therefore replaces turn 2
  // and also removes turn 3.
  beforeEach(async () => {
    oldId = randomUUID();
    for (const userMessageId of [randomUUID(), oldId, randomUUID()]) {
      await thread.finish(thread.post(short, { userMessageId }));
    }
  });

  const postEdit = () => thread.post(edited, { userMessageId: id, truncateFromMessageId: oldId });
  // The upload does not name the message it replaces; its turn order of 2 says which place it
  // takes.
  const uploadEdit = () => anna.upload(thread.sending(id, edited, { turn_order: 2 }));

  test.each(["post", "upload", "post upload post", "upload post", "busy post", "post uploadOld"])(
    "by %s replaces its message and all after it",
    async (order) => {
      const steps: Record<string, () => unknown> = {
        post: postEdit,
        upload: uploadEdit,
        // A late upload of the replaced message must not bring it back.
        uploadOld: () => anna.upload(thread.sending(oldId, short)),
        // One turn is running and another waits when the edit arrives. Both come after the edited
        // message, so both have to go.
        busy: () => thread.post(long).then(() => thread.post(long)),
      };
      for (const step of order.split(" ")) await steps[step]?.();
      service.clock.advance(60_000);

      expect(thread.transcript).toEqual(afterEdit);
      // Two segments for each of the two turns left; those of the removed turns are deleted as
      // well.
      expect(service.select("SELECT turn_order FROM segments ORDER BY 1")).toEqual(
        [1, 1, 2, 2].map((turn_order) => ({ turn_order })),
      );
      expect(thread.row).toMatchObject({ newest_turn_order: 2, desired_stream: "stopped" });
      // The replaced message cannot be posted again either: the stream says "done" and nothing
      // else.
      expect((await thread.finish(thread.post(short, { userMessageId: oldId }))).names).toEqual([
        "done",
      ]);
    },
  );

  test("that is refused deletes nothing until it is run again", async () => {
    await uploadEdit();
    await failNextPost(429).then(postEdit);
    service.clock.advance(60_000);
    // Three messages with their three replies, and the uploaded edit beside them: the refusal has
    // removed none of them.
    expect(thread.messages).toHaveLength(7);
    await thread.finish(thread.post("", { rerunMessageId: id }));
    expect(thread.transcript).toEqual(afterEdit);
  });

  describe("whose author has not seen the newest message", () => {
    // Says how far the author has seen the thread: the highest message number, and the ids of
    // messages that had no number yet on his side.
    const postSeeing = (order: number, ids: string[] = [], accept?: string) => {
      const seenMessages = { order, ids };
      const named = { userMessageId: id, truncateFromMessageId: oldId, seenMessages };
      return thread.post(edited, named, accept);
    };
    let before: string[];

    // A fourth turn. Messages and replies share one numbering, so its message is number 7, and an
    // author who has seen up to 5 knows nothing of it.
    beforeEach(async () => {
      await thread.finish(thread.post(`${short} unseen`));
      before = thread.transcript;
    });

    test("is refused, until he has", async () => {
      for (const accept of ["text/event-stream", "application/json"]) {
        const { response } = await postSeeing(5, [], accept);
        expect(response.status).toBe(409);
      }
      service.clock.advance(60_000);
      expect(thread.transcript).toEqual(before);
      await thread.finish(postSeeing(7));
      expect(thread.transcript).toEqual(afterEdit);
    });

    test("is marked as failed when only sync brings it", async () => {
      const config = JSON.stringify({ seenMessages: { order: 5, ids: [] } });
      await anna.upload(thread.sending(id, edited, { turn_order: 2, config }));
      service.clock.advance(60_000);
      expect(thread.transcript.filter((line) => !line.endsWith(edited))).toEqual(before);
      expect(thread.messages.find((row) => row.id === id)?.send_status).toBe("failed");
      // Running it again changes nothing about what the author had seen. It takes a new post that
      // names number 7.
      expect((await thread.post("", { rerunMessageId: id })).response.status).toBe(409);
      await thread.finish(postSeeing(7));
      expect(thread.transcript).toEqual(afterEdit);
    });

    test("is taken when that was his own, and had no number yet", async () => {
      const newest = thread.messages.findLast(({ role }) => role === "user");
      await thread.finish(postSeeing(5, [String(newest?.id)]));
      expect(thread.transcript).toEqual(afterEdit);
    });
  });

  test("made offline keeps what was sent after it", async () => {
    await uploadEdit();
    await anna.upload(thread.sending(randomUUID(), short));
    service.clock.advance(60_000);
    expect(thread.transcript).toEqual([...afterEdit, `3 user: ${short}`, "3 assistant: 1 2"]);
  });
});

describe("a message that was on its way while its author wrote elsewhere", () => {
  const hourMs = 3_600_000;
  // The author has seen the first message, but not the second, which is number 3.
  const seenMessages = { order: 1, ids: [] as string[] };
  let newerId: string;

  beforeEach(async () => {
    newerId = randomUUID();
    for (const userMessageId of [randomUUID(), newerId]) {
      await thread.finish(thread.post(short, { userMessageId }));
    }
  });

  const postLate = (more: object) =>
    thread.post(short, { userMessageId: id, seenMessages, ...more });

  test("waits for a retry when it is an hour old", async () => {
    const before = thread.transcript;
    const writtenAt = service.clock.time - hourMs;
    // Exactly an hour is already too old; one millisecond less is still answered, as the table
    // below shows.
    expect((await postLate({ writtenAt })).response.status).toBe(409);
    const config = JSON.stringify({ seenMessages });
    const late = { created_at: writtenAt, config };
    await anna.upload(thread.sending(randomUUID(), short, late));
    service.clock.advance(60_000);
    expect(thread.transcript).toEqual([...before, `3 user: ${short}`]);
    expect(thread.messages.at(-1)?.send_status).toBe("failed");
    await thread.finish(postLate({}));
    expect(outcomes()).toHaveLength(3);
  });

  // The same age does not matter when the author knew of the newer message, here by its id.
  const knowing = () => ({ seenMessages: { order: 1, ids: [newerId] } });

  // The last column holds functions because the table is built before `beforeEach` has set
  // `newerId`.
  test.each<[string, number, () => object]>([
    ["when it is newer", hourMs - 1, () => ({})],
    ["when he knew of that, also after a holiday", 28 * 24 * hourMs, knowing],
    ["when an older client brings it", hourMs, () => ({ seenMessages: undefined })],
  ])("is answered %s", async (_name, ageMs, more) => {
    await thread.finish(postLate({ writtenAt: service.clock.time - ageMs, ...more() }));
    expect(outcomes()).toHaveLength(3);
  });
});

test("a message that only sync has brought is not overtaken by the post of a later one", async () => {
  await anna.upload([thread.put(), ...thread.sending(id, short)]);
  // The uploaded message is still in its 3 s of waiting when this post arrives, yet it must keep
  // turn 1.
  await thread.post(short);
  service.clock.advance(60_000);
  expect(thread.replies.map(({ turn_order }) => turn_order)).toEqual([1, 2]);
});
