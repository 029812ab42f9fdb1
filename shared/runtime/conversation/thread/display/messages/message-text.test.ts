/*
 * Checks the helpers that turn segments and contexts into the text for copying, the prompt for a
 * transcription and the target of a notice, with hand-made segments and no running conversation.
 */
import { expect, test } from "vitest";
import { call, said, thought, turnOf } from "../testing.ts";
import { buildTranscriptionPrompt, transcriptToText } from "./message-text.ts";
import { systemNotificationTarget } from "./system-notification.ts";

test("copies what was answered, and nothing that was read for it", () => {
  const segments = [thought(), said("One moment."), call("fs", {}, { result: "x" }), said("Done.")];
  expect(transcriptToText(segments)).toBe("One moment.\n\nDone.");
  expect(transcriptToText([said("\n\n"), call("fs")])).toBe("");
});

test("prompts a transcription with the end of the conversation", () => {
  // The line end within the answer becomes a single space, so that each message keeps to one line
  // of the prompt.
  const turn = turnOf(1, [said("An\n answer")]);
  expect(buildTranscriptionPrompt(turn, " so ")).toBe(
    "user: Question 1\nassistant: An answer\ndraft: so",
  );
  // The cut keeps the last 1500 characters, so the labels and the older messages are lost first.
  expect(buildTranscriptionPrompt(turn, "x".repeat(2000))).toBe("x".repeat(1500));
  expect(buildTranscriptionPrompt(turnOf(1, [thought()]).slice(1))).toBeNull();
});

// A title that is not text becomes null, and an id that does not fit the event gives no target.
test.each([
  [
    { event: "thread.finished", childThreadId: "t", title: 1 },
    { kind: "thread", threadId: "t", title: null },
  ],
  [
    { event: "terminal.exited", sessionId: "s" },
    { kind: "terminal", sessionId: "s", computerId: null },
  ],
  [{ event: "thread.finished", sessionId: "s" }, null],
])("finds what a notice is about (%#)", (context, target) => {
  expect(systemNotificationTarget(context)).toEqual(target);
});
