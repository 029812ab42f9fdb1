/*
 * Two scenarios in which a message is edited while a reply is running. When a question that waits
 * behind that reply is mended, the earlier replies must still come through whole. When the mended
 * question is the one being answered, its reply must be stopped exactly once.
 */
import { expect, test } from "vitest";
import { startConversation, textsOf } from "../../../../../tests/helpers/thread-device.ts";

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
  // Two texts are the question and the start of its reply, so what is sent next has to wait behind
  // it.
  await workUntil(() => textsOf(thread).length === 2);
  for (const words of waiting) await thread.startTurn({ text: say(words) });
  await workUntil(() => remote.messages.length === waiting.length + 1);
  const id = `${thread.view.visibleMessages.at(-1)?.id}`;
  service.clock.advance(headStartMs);
  thread.composer.startEditMessage(id, say("mended"));
  await thread.composer.submitEditAndSend(id);

  // The mended text takes the place of the last waiting one: `two, three` leads to `one, two,
  // mended`, hence six texts.
  const asked = ["one", ...waiting.slice(0, -1), "mended"].map(say);
  const isAnswered = () => {
    const texts = textsOf(thread);
    // The count is reached while the last reply is still growing, so its end is checked too.
    return texts.length === 2 * asked.length && answer.test(texts.at(-1) ?? "");
  };
  await workUntil(isAnswered);
  expect(textsOf(thread)).toEqual(asked.flatMap((text) => [text, expect.stringMatching(answer)]));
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
  expect(device.countOf("POST /chat/stop")).toBe(1);
});
