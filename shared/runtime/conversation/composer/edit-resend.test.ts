/*
 * Runs the question that precedes an edit's sending against a mocked revert and a mocked submit.
 * Each test asks first, then resolves, and counts which of the two mocks was called. The revert
 * answers null by default, meaning nobody else has written since.
 */
import { expect, test, vi } from "vitest";
import type { NewerText } from "../../../types/changes.ts";
import { EditResend } from "./edit-resend.ts";

function ask() {
  const revert = vi.fn(async (): Promise<NewerText | null> => null);
  const submit = vi.fn();
  const resend = new EditResend(revert);
  resend.ask({ messageId: "q1", hasChanges: true, submit });
  return { resend, revert, submit };
}

test.each(["cancel", "keep", "revert"] as const)(
  "asks once, and does what is chosen: %s",
  async (choice) => {
    const { resend, revert, submit } = ask();
    await resend.resolve(choice);
    // The first answer has cleared the pending question, so this one finds none and returns.
    await resend.resolve(choice);
    const calls = [revert, submit].map(({ mock }) => mock.calls.length);
    expect([resend.prompt, calls]).toEqual([
      null,
      { cancel: [0, 0], keep: [0, 1], revert: [1, 1] }[choice],
    ]);
  },
);

test("asks again before what others have written goes", async () => {
  const { resend, revert, submit } = ask();
  let answer = (_newerText: NewerText) => {};
  revert.mockReturnValueOnce(new Promise((resolve) => (answer = resolve)));
  const answered = resend.resolve("revert");
  // The revert is still unanswered, so this choice is ignored and not queued.
  await resend.resolve("keep");
  expect(resend.prompt?.busy).toBe(true);
  answer({ fileNames: ["plan.txt"], threadTitles: [] });
  await answered;
  expect([resend.prompt?.description, submit.mock.calls.length]).toEqual([
    "This will discard what has been written into plan.txt since.",
    0,
  ]);
  // Another message's edit ending leaves this question, and the newer text that makes the next
  // revert forced.
  resend.drop("q2");
  await resend.resolve("revert");
  expect([revert.mock.lastCall, submit.mock.calls.length]).toEqual([["q1", { force: true }], 1]);
});
