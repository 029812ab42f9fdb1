import { expect, test } from "vitest";
import { call, said, thought, turnOf } from "../testing.ts";
import { buildTranscriptionPrompt, transcriptToText } from "./message-text.ts";
import { systemNotificationTarget } from "./system-notification.ts";

test("copies the words of a message and a sketch of its calls", () => {
  const input = { a: "1", long: "x".repeat(201), n: 2, b: "3", fifth: "4" };
  const segments = [
    thought(),
    call("web_fetch", input, { result: "r".repeat(301) }),
    call("fs", {}, { status: "error", errorText: "No.", result: "unseen" }),
    said("Done."),
  ];
  expect(transcriptToText(segments)).toBe(
    `[Web fetch]\na: 1\nb: 3\nResult: ${"r".repeat(300)}...\n\n[Fs]\nError: No.\n\nDone.`,
  );
});

test("prompts a transcription with the end of the conversation", () => {
  const turn = turnOf(1, [said("An\n answer")]);
  expect(buildTranscriptionPrompt(turn, " so ")).toBe(
    "user: Question 1\nassistant: An answer\ndraft: so",
  );
  expect(buildTranscriptionPrompt(turn, "x".repeat(2000))).toBe("x".repeat(1500));
  expect(buildTranscriptionPrompt(turnOf(1, [thought()]).slice(1))).toBeNull();
});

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
