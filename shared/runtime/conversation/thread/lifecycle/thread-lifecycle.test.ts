import { autorun } from "mobx";
import { expect, test, vi } from "vitest";
import { until } from "#platform/sync-engine/testing.ts";
import { startConversation, textsOf } from "../../../../../tests/helpers/thread-device.ts";
import type { ThreadStatus } from "../../../../types/chat.ts";
import { plainTextOf } from "../records/messages.ts";
import type { ThreadRow } from "../records/thread-row.ts";
import type { Thread } from "../thread.ts";

const refusal = () => Response.json({ code: "rate_limited", message: "No" }, { status: 429 });
const bannerOf = ({ display }: Thread) => display.turnStatus.errorBanner;
const isSettled = ({ display, view }: Thread, count: number) =>
  view.messages.length === count &&
  view.messages.at(-1)?.turn_outcome &&
  !display.turnStatus.isGenerating;

/** The messages whose replies were seen while they were unfinished. */
function noteFollowed({ view }: Thread): Set<string> {
  const followed = new Set<string>();
  autorun(() => {
    const starter = view.messages.find(({ id }) => id === view.activeTurnUserMessageId);
    if (starter && view.liveMessage?.segments.length) followed.add(plainTextOf(starter));
  });
  return followed;
}

test("follows each of the messages that had to wait, here and on another device", async () => {
  const { openDevice, remote, workUntil } = await startConversation();
  const devices = [await openDevice(), await openDevice()];
  const threads = await Promise.all(devices.map((device) => device.open()));
  const followed = threads.map(noteFollowed);
  const texts = ["a", "b", "c"].map((name) => `${name} [mock:text-only,3000]`);
  for (const [index, text] of texts.entries()) {
    await threads[0]?.startTurn({ text });
    await until(() => remote.messages.length > index);
  }
  await workUntil(() => threads.every((thread) => isSettled(thread, 6)));

  expect(followed.map((set) => [...set])).toEqual([texts, texts]);
  for (const thread of threads) {
    expect(textsOf(thread)).toEqual(remote.transcript.map((line) => line.replace(/^.*?: /, "")));
    expect(bannerOf(thread)).toBeNull();
  }
  for (const device of devices) expect(device.countOf("GET /chat/watch")).toBeLessThanOrEqual(4);
});

test("a reply that another device joins is followed once, though its rows come late", async () => {
  const { openDevice, workUntil } = await startConversation();
  const sender = await (await openDevice()).open();
  await sender.startTurn({ text: "[mock:text-only,3000]" });
  await workUntil(() => sender.stream.state.liveSegments.length > 0);
  const device = await openDevice();
  const thread = await device.open();
  await workUntil(() => thread.stream.state.liveSegments.length > 0);
  await workUntil(() => isSettled(thread, 2));
  expect(device.countOf("GET /chat/watch")).toBe(1);
});

test("a given text leaves the box alone", async () => {
  const { openDevice } = await startConversation();
  const thread = await (await openDevice()).open();
  thread.composer.input.setText("half a thought");
  expect(await thread.startTurn({ text: "start this plan" })).toBe(true);
  expect([textsOf(thread)[0], thread.composer.input.text]).toEqual([
    "start this plan",
    "half a thought",
  ]);
});

test("a refusal is shown again when the thread opens, and no watch takes it away", async () => {
  const { openDevice, workUntil } = await startConversation();
  const device = await openDevice();
  const first = await device.open();
  device.intercept.mockImplementation((route) =>
    route === "POST /chat/stream" ? refusal() : undefined,
  );
  await first.startTurn({ text: "[mock:multi-tool]" });
  await until(() => bannerOf(first) !== null);
  first.close();
  device.intercept.mockReset();

  const thread = await device.open();
  expect([bannerOf(thread)?.title, device.countOf("GET /chat/watch")]).toEqual([
    "Too many requests",
    0,
  ]);
  await thread.display.turnStatus.retryBanner();
  await workUntil(() => isSettled(thread, 2));
  thread.close();
  expect(bannerOf(await device.open())).toBeNull();
});

test("a refusal that was dismissed isn't followed by word of a dropped connection", async () => {
  const { openDevice } = await startConversation();
  const device = await openDevice();
  const thread = await device.open();
  device.intercept.mockImplementation((route) =>
    route === "POST /chat/stream" ? refusal() : undefined,
  );
  await thread.startTurn({ text: "hello" });
  await until(() => thread.view.messages[0]?.send_status === "failed");
  expect(bannerOf(thread)?.title).toBe("Too many requests");
  thread.display.turnStatus.dismissBanner();
  expect(bannerOf(thread)).toBeNull();
});

test("a reply that has failed goes on when asked to, also on another device", async () => {
  const { openDevice, remote, workUntil } = await startConversation();
  const threads = [await (await openDevice()).open(), await (await openDevice()).open()] as const;
  await threads[0].startTurn({ text: "[mock:mid-disconnect,5]" });
  await until(() => threads[1].stream.session.connection === "streaming");
  await workUntil(() => threads.every((thread) => bannerOf(thread) && isSettled(thread, 2)));
  expect(bannerOf(threads[0])?.actions).toMatchObject([{ handler: "continue" }]);

  threads[0].display.turnStatus.continueErroredTurn();
  await until(() => threads[1].serverStatus === "streaming");
  await workUntil(() =>
    threads.every((thread) => thread.serverStatus === "idle" && isSettled(thread, 2)),
  );
  for (const thread of threads) {
    expect(`1 assistant: ${textsOf(thread)[1]}`).toBe(remote.transcript[1]?.replace("|", ""));
    expect(bannerOf(thread)).toBeNull();
  }
});

test("a reply that has failed can go on when a notice has come behind it", async () => {
  const { openDevice, remote, workUntil } = await startConversation();
  const thread = await (await openDevice()).open();
  await thread.startTurn({ text: "[mock:mid-disconnect,5]" });
  await workUntil(() => bannerOf(thread) && isSettled(thread, 2));
  const [reply = {}] = remote.replies;
  const notice = { id: "notice", role: "system", global_message_order: 3, turn_outcome: null };
  remote.service.writeRow("messages", "notice", { ...reply, ...notice });
  await workUntil(() => thread.view.messages.length === 3);
  expect(bannerOf(thread)?.actions).toMatchObject([{ handler: "continue" }]);
  expect(thread.display.rowViewFor(String(reply.id))?.hasFailedEarlier).toBe(false);

  // A reply to a notice has failed before its first word. To send the message again would do its task once more.
  remote.service.writeRow("messages", "news", {
    ...reply,
    ...notice,
    global_message_order: 4,
    turn_order: 2,
  });
  await workUntil(() => thread.view.messages.length === 4);
  expect(bannerOf(thread)?.actions).toMatchObject([{ handler: "continue" }]);
});

test("a reply that has failed goes on at its place when others have followed it", async () => {
  const { openDevice, remote, workUntil } = await startConversation();
  const threads = [await (await openDevice()).open(), await (await openDevice()).open()] as const;
  await threads[0].startTurn({ text: "[mock:mid-disconnect,5]" });
  await workUntil(() => isSettled(threads[0], 2));
  await threads[0].startTurn({ text: "[mock:text-only,100]" });
  await workUntil(() => threads.every((thread) => isSettled(thread, 4)));
  const failedIn = ({ display, view }: Thread) =>
    view.messages.map(({ id }) => display.rowViewFor(id)?.hasFailedEarlier);
  expect(threads.map(failedIn)).toEqual(Array(2).fill([false, true, false, false]));

  const [, reply] = threads[0].view.messages;
  threads[0].display.turnStatus.continueEarlierReply(reply?.id ?? "");
  await workUntil(() =>
    threads.every((thread) => thread.view.messages[1]?.turn_outcome === "completed"),
  );
  await workUntil(() => threads.every((thread) => isSettled(thread, 4)));
  for (const thread of threads) {
    const texts = remote.transcript.map((line) => line.replace(/^.*?: /, "").replace("|", ""));
    expect([textsOf(thread), failedIn(thread)]).toEqual([texts, Array(4).fill(false)]);
  }
});

async function openThread() {
  const { openDevice, workUntil } = await startConversation();
  const device = await openDevice();
  const thread = await device.open();
  const { db } = device.runtime;
  const changeRow = async (
    row: Partial<Pick<ThreadRow, "status" | "desired_stream" | "last_message_at">>,
  ) => {
    await db.update("threads", row, "id = ?", [thread.threadId]);
    await expect.poll(() => thread.threadRow).toMatchObject(row);
  };
  return {
    device,
    thread,
    workUntil,
    play: (...steps: object[]) => thread.startTurn({ text: `/play ${JSON.stringify(steps)}` }),
    hasEnded: () => thread.stream.state.hasStreamEnded && !thread.view.activeTurn,
    changeRow,
    /** What the service has written; without a connection that comes only when a test says so. */
    bringRow: (status: ThreadStatus) => {
      const desired_stream = status === "streaming" ? "running" : "stopped";
      return changeRow({ status, desired_stream, last_message_at: Date.now() });
    },
  };
}
const tooLong = { fail: "prompt_too_long" };

test("late word of a failed run neither takes its banner nor ends what follows", async () => {
  const { bringRow, device, hasEnded, play, thread, workUntil } = await openThread();
  const { turnStatus } = thread.display;
  await device.runtime.db.disconnect();
  await play({ text: "One." }, tooLong, { text: "Two." }, tooLong);
  await workUntil(() => bannerOf(thread));
  await bringRow("streaming");
  expect(bannerOf(thread)?.title).toBe("Conversation too long");

  turnStatus.continueErroredTurn();
  await bringRow("error");
  await workUntil(() => bannerOf(thread));
  expect(textsOf(thread)[1]).toContain("Two.");
  turnStatus.dismissBanner();
  await bringRow("streaming");
  expect([bannerOf(thread), turnStatus.isGenerating]).toEqual([null, false]);

  await play({ text: "Three." });
  await workUntil(hasEnded);
  await bringRow("error");
  expect([textsOf(thread)[3], bannerOf(thread)]).toEqual(["Three.", null]);
});

test.each([
  ["streaming", "idle"],
  ["idle", "error"],
] as const)(
  'a failed reply goes on although the row turns from "%s" to "%s" meanwhile',
  async (before, late) => {
    const { bringRow, device, hasEnded, play, thread, workUntil } = await openThread();
    await device.runtime.db.disconnect();
    await play({ text: "One." }, tooLong, { text: "Two." });
    await workUntil(() => bannerOf(thread));
    await bringRow(before);

    device.intercept.mockImplementationOnce(() => bringRow(late));
    thread.display.turnStatus.continueErroredTurn();
    await workUntil(hasEnded);
    expect([textsOf(thread)[1], bannerOf(thread)]).toEqual(["One.Two.", null]);
  },
);

test("a turn that has failed without a word is not watched, and past when a later one has ended", async () => {
  const { changeRow, device, hasEnded, play, thread, workUntil } = await openThread();
  await play(tooLong);
  await workUntil(() => thread.serverStatus === "error" && !thread.stream.state.activeTurn);
  await device.runtime.db.disconnect();
  await changeRow({ desired_stream: "running" });
  expect(device.countOf("GET /chat/watch")).toBe(0);
  expect(bannerOf(thread)?.title).toBe("Conversation too long");

  await play({ text: "Well." });
  await workUntil(hasEnded);
  expect([thread.serverStatus, bannerOf(thread)]).toEqual(["error", null]);
});

test("a line that cannot be mended gives way to the saved reply, and no word leaves meanwhile", async () => {
  const { openDevice, workUntil } = await startConversation();
  const device = await openDevice();
  const thread = await device.open();
  device.intercept.mockImplementation((route) =>
    route === "GET /chat/watch" ? new Response("", { status: 503 }) : undefined,
  );
  const lengths: number[] = [];
  autorun(() => lengths.push(textsOf(thread).join("").length));
  await thread.startTurn({ text: "[mock:text-only,1000] [mock:cut,8]" });
  await workUntil(() => isSettled(thread, 2));
  expect(lengths).toEqual(lengths.toSorted((a, b) => a - b));
  expect([thread.stream.session.connection, bannerOf(thread)]).toEqual(["idle", null]);
});

test("a thread's row that comes before its reply is no dropped connection", async () => {
  const { openDevice, workUntil } = await startConversation();
  const device = await openDevice();
  const thread = await device.open();
  device.intercept.mockImplementation((route) =>
    route === "GET /chat/watch" ? new Response("", { status: 503 }) : undefined,
  );
  await thread.startTurn({ text: "[mock:text-only,1000] [mock:cut,8]" });
  await until(() => thread.serverStatus === "streaming");
  vi.spyOn(thread.history.sync, "syncMessages").mockReturnValue();
  await workUntil(() => thread.serverStatus === "idle" && !thread.display.turnStatus.isGenerating);
  expect(bannerOf(thread)).toBeNull();
});

test("shows the local copy of a reply that was stopped without a network", async () => {
  const { openDevice, workUntil } = await startConversation();
  const device = await openDevice();
  const first = await device.open();
  await first.startTurn({ text: "[mock:text-only,60000]" });
  await workUntil(() => textsOf(first)[1]?.includes("5") && first.serverStatus === "streaming");
  await device.runtime.db.disconnect();
  device.intercept.mockImplementation(() => {
    throw new TypeError("Failed to fetch");
  });
  await first.stream.cancel();
  await until(() => !first.view.activeTurn);
  const shown = textsOf(first);
  first.close();

  const thread = await device.open();
  await expect.poll(() => textsOf(thread)).toEqual(shown);
});

test("shows the local copy of a finished reply while the row still says that it runs", async () => {
  const { openDevice, workUntil } = await startConversation();
  const device = await openDevice();
  const first = await device.open();
  await device.runtime.db.disconnect();
  await first.startTurn({ text: "[mock:text-only,200]" });
  await workUntil(() => first.stream.state.hasStreamEnded && !first.view.activeTurn);
  const shown = textsOf(first);
  first.close();
  await device.runtime.db.update("threads", { desired_stream: "running" }, "id = ?", [
    first.threadId,
  ]);
  device.intercept.mockImplementation(() => new Response(null, { status: 503 }));

  const thread = await device.open();
  await expect.poll(() => textsOf(thread)).toEqual(shown);
});

test("a thread that rests, wakes and closes leaves no watch, subscription or listener", async () => {
  const { openDevice, remote } = await startConversation();
  await remote.finish(remote.post("[mock:history,15]"));
  const device = await openDevice();
  const { runtime } = device;
  const open = new Set<unknown>();
  const counted = (stop: () => void) => {
    open.add(stop);
    return () => open.delete(stop) && stop();
  };
  const watchRows = runtime.db.watchRows.bind(runtime.db);
  runtime.db.watchRows = (...query) => counted(watchRows(...query));
  runtime.addVisibilityListener = runtime.addNetworkListener = () => counted(() => {});
  const watch = runtime.sync.watch.bind(runtime.sync);
  runtime.sync.watch = (...request) => {
    const handle = watch(...request);
    return Object.assign(handle, { dispose: counted(handle.dispose.bind(handle)) });
  };
  const visit = async () => {
    const thread = await device.open();
    thread.resume();
    await thread.history.loadOlder();
    thread.suspend();
    thread.resume();
    expect(open.size).toBeGreaterThan(0);
    thread.close();
  };
  await visit();
  await visit();
  expect(open.size).toBe(0);
});

test("a message whose post was given up is followed once sync has brought it", async () => {
  const { openDevice, remote, workUntil } = await startConversation();
  const device = await openDevice();
  const thread = await device.open();
  device.intercept.mockImplementation((route) =>
    route === "POST /chat/stream"
      ? new Response("event: error\ndata: Unauthorized\n\n")
      : undefined,
  );
  await thread.startTurn({ text: "[mock:text-only,600000]" });
  await until(() => thread.stream.session.connection === "failed");

  await workUntil(() => textsOf(thread)[1]);
  expect([remote.row?.status, bannerOf(thread)]).toEqual(["streaming", null]);
});

test("a failure no longer shows once a later turn has ended well, also unseen", async () => {
  const { openDevice, remote, workUntil } = await startConversation();
  const thread = await (await openDevice()).open();
  await thread.startTurn({ text: "[mock:mid-disconnect,5]" });
  await until(() => thread.serverStatus === "streaming");
  thread.suspend();
  await workUntil(() => thread.stream.session.generationError);

  await remote.finish(remote.post("[mock:text-only,100]"));
  thread.resume();
  await until(() => Boolean(isSettled(thread, 4)));
  expect(bannerOf(thread)).toBeNull();
});
