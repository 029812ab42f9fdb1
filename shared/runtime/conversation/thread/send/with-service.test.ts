/*
 * Runs a device's thread against a test service and checks what both hold after edits, lost
 * connections and shifted clocks. The scenarios share one shape: the device sends or edits, its
 * requests are made to fail where needed, and `workUntil` drives the work until an expected state
 * is reached. An offline stretch ends with `mockReset` and then `notifyOnline`, in that order, so
 * that the requests that follow no longer meet the throwing mock.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { startConversation, textsOf } from "../../../../../tests/helpers/thread-device.ts";

/**
 * A reply that was cut short, such as `1 2`, doesn't match, because the text must run on to 60.
 */
const answer = /^1 2 .*60$/;

test.each([
  ["that is next", ["two"], 0],
  ["behind another one", ["two", "three"], 0],
  ["that the agent has just begun on", ["two"], 3100],
])("correcting a message %s cuts no other reply", async (_name, waiting, headStartMs) => {
  const { openDevice, remote, service, workUntil } = await startConversation();
  const device = await openDevice();
  const thread = await device.open();
  const say = (words: string) => `${words} [mock:text-only,3000]`;
  await thread.startTurn({ text: say("one") });
  await workUntil(() => textsOf(thread).length === 2);
  for (const words of waiting) await thread.startTurn({ text: say(words) });
  await workUntil(() => remote.messages.length === waiting.length + 1);
  const id = `${thread.view.visibleMessages.at(-1)?.id}`;
  // Moves the service on before the edit; 0 leaves the message waiting, while 3100 lets its turn
  // begin.
  service.clock.advance(headStartMs);
  thread.composer.startEditMessage(id, say("mended"));
  await thread.composer.submitEditAndSend(id);

  const asked = ["one", ...waiting.slice(0, -1), "mended"].map(say);
  const isAnswered = () => {
    const texts = textsOf(thread);
    return texts.length === 2 * asked.length && answer.test(texts.at(-1) ?? "");
  };
  await workUntil(isAnswered);
  expect(textsOf(thread)).toEqual(asked.flatMap((text) => [text, expect.stringMatching(answer)]));
  // Compares the whole list, so a stopped reply or an extra one would fail here even if the texts
  // looked right.
  expect(remote.replies.map((row) => row.turn_outcome)).toEqual(asked.map(() => "completed"));
});

test("an edit of the message that is being answered stops its reply once", async () => {
  const { openDevice, workUntil } = await startConversation();
  const device = await openDevice();
  const thread = await device.open();
  await thread.startTurn({ text: "one [mock:text-only,9000]" });
  await workUntil(() => thread.serverStatus === "streaming" && textsOf(thread).length === 2);
  const id = `${thread.view.visibleMessages[0]?.id}`;
  thread.composer.startEditMessage(id, "mended [mock:text-only,100]");
  await thread.composer.submitEditAndSend(id);
  await workUntil(() => textsOf(thread)[1] === "1 2");
  // Both a missing stop and a second one for the same edit would fail here.
  expect(device.countOf("POST /chat/stop")).toBe(1);
});

test("an edit that is edited again without a network replaces all that the first one did", async () => {
  const { openDevice, remote, workUntil } = await startConversation();
  for (const text of ["one", "two"]) await remote.finish(remote.post(`${text} [mock:text-only,9]`));
  const device = await openDevice();
  const thread = await device.open();
  await workUntil(() => textsOf(thread).length === 4);
  device.intercept.mockImplementation(() => {
    throw new TypeError("Failed to fetch");
  });
  for (const text of ["three", "four"]) {
    // The first message is looked up anew in each round, so the second edit applies to what the
    // first one left in the view, not to the original row.
    const id = `${thread.view.visibleMessages[0]?.id}`;
    thread.composer.startEditMessage(id, `${text} [mock:text-only,9]`);
    await thread.composer.submitEditAndSend(id);
  }
  device.intercept.mockReset();
  thread.stream.session.notifyOnline();
  const rows = async () => {
    const stored = await device.runtime.db.getAll("SELECT turn_order, turn_outcome FROM messages");
    return stored.map((row) => [row.turn_order, row.turn_outcome]);
  };
  // The service held two replies before. One is left once the edit has replaced both old turns and
  // been answered itself.
  await workUntil(() => remote.replies.length === 1);
  // The local table must agree: one question without an outcome and one reply with an outcome,
  // both in turn 1. A row left over from `two` or `three` would make the list longer.
  await expect.poll(rows).toEqual([
    [1, null],
    [1, expect.any(String)],
  ]);
  expect(textsOf(thread)[0]).toMatch(/^four/);
});

test("what a closed laptop couldn't send waits for a retry once it was written anew elsewhere", async () => {
  // Only `Date` is faked, so timers go on running and the waits below can still end.
  vi.useFakeTimers({ toFake: ["Date"] });
  onTestFinished(() => void vi.useRealTimers());
  const { openDevice, remote, workUntil } = await startConversation();
  const laptop = await openDevice();
  const thread = await laptop.open();
  const say = (words: string) => `${words} [mock:text-only,9]`;
  const now = Date.now();
  // Both messages are written offline with a date two hours back, before `anew` is posted from
  // elsewhere.
  vi.setSystemTime(now - 2 * 3_600_000);
  laptop.intercept.mockImplementation(() => {
    throw new TypeError("Failed to fetch");
  });
  for (const words of ["one", "two"]) await thread.startTurn({ text: say(words) });
  vi.setSystemTime(now);
  await remote.finish(remote.post(say("anew")));
  laptop.intercept.mockReset();
  thread.stream.session.notifyOnline();

  const failed = () => thread.view.messages.filter((row) => row.send_status === "failed");
  // Four texts are `anew`, its reply and the two unsent messages, which stay visible although they
  // failed.
  await workUntil(() => failed().length === 2 && textsOf(thread).length === 4);
  // The single reply belongs to `anew`, so neither old message was answered by itself, and no
  // error banner is shown for them.
  expect([remote.replies.length, thread.display.turnStatus.errorBanner]).toEqual([1, null]);
  await laptop.runtime.send.retry(`${failed()[0]?.id}`);
  await workUntil(() => textsOf(thread)[3] === "1");
  // A retry sends just the message it was called for: `one` gets its reply, while `two` still
  // stands without one.
  expect(textsOf(thread)).toEqual([say("anew"), "1", say("one"), "1", say("two")]);
});

test("what has waited for months in a new chat isn't sent without a retry", async () => {
  vi.useFakeTimers({ toFake: ["Date"] });
  onTestFinished(() => void vi.useRealTimers());
  const { openDevice, remote, service, workUntil } = await startConversation();
  const laptop = await openDevice();
  const thread = await laptop.open();
  const now = Date.now();
  vi.setSystemTime(now - 90 * 24 * 3_600_000);
  laptop.intercept.mockImplementation(() => {
    throw new TypeError("Failed to fetch");
  });
  await thread.startTurn({ text: "Remind all [mock:text-only,9]" });
  vi.setSystemTime(now);
  laptop.intercept.mockReset();
  thread.stream.session.notifyOnline();

  const statuses = () => thread.view.messages.map((row) => row.send_status);
  // The message does reach the service, yet it is marked as failed and no turn is started for it.
  await workUntil(() => statuses()[0] === "failed" && remote.messages.length === 1);
  // Gives the service another minute, so that a reply that was merely late would show up in the
  // next check.
  service.clock.advance(60_000);
  expect(remote.replies).toEqual([]);
  await laptop.runtime.send.retry(`${thread.view.messages[0]?.id}`);
  await workUntil(() => textsOf(thread)[1] === "1");
});

test("a device whose clock is months behind sends what is written there", async () => {
  vi.useFakeTimers({ toFake: ["Date"] });
  onTestFinished(() => void vi.useRealTimers());
  const { openDevice, workUntil } = await startConversation();
  const thread = await (await openDevice()).open();
  // The clock is set back before the message is written and stays there. Message and device agree
  // on the time, so unlike in the test before, no age builds up and no retry is needed.
  vi.setSystemTime(Date.now() - 90 * 24 * 3_600_000);
  await thread.startTurn({ text: "Hello [mock:text-only,9]" });
  await workUntil(() => textsOf(thread)[1] === "1");
});
