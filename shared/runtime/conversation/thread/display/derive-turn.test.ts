/*
 * Checks the phase of a turn, whether it counts as generating, and the banner it shows. Each row
 * lays a few changed inputs over `quiet`, a finished turn with no error, and runs them through
 * `deriveTurn`. A banner is flattened to one string with its button labels in brackets, so that
 * title, text and actions are compared at once.
 */
import { expect, test } from "vitest";
import { deriveTurn, type TurnInputs } from "./derive-turn.ts";

/**
 * `retryUserMessageId` is set here, so a missing Retry in a row below comes from the kind of error
 * and not from a missing message.
 */
const quiet: TurnInputs = {
  connection: "idle",
  streamIntent: "stopped",
  serverStatus: "idle",
  serverError: null,
  localStreamState: "idle",
  lastEndReason: null,
  requiredAction: false,
  hydrated: true,
  hasHistory: true,
  hasServerContent: true,
  hasVisuallyActiveSegment: false,
  generationError: null,
  inPlanningGap: false,
  threadErrorDismissed: false,
  preStreamError: null,
  composerError: null,
  clientAbandonedWithoutAnswer: false,
  lastFailure: null,
  retryUserMessageId: "question",
  continueAssistantMessageId: null,
  contentBodySettled: true,
};
const live = { localStreamState: "streaming", streamIntent: "running" } as const;
const tooLong = { generationError: { code: "prompt_too_long", message: "" } };

// Phase and generating are decided apart: a generation error makes the phase "idle" while the open
// local stream still counts as generating. The last three rows share a server status and differ in
// the end reason, which overrules the row of the thread.
test.each<[Partial<TurnInputs>, string, boolean]>([
  [{ hydrated: false }, "hydrating", false],
  [{ ...live, connection: "connecting" }, "sending", true],
  [{ ...live, connection: "streaming", inPlanningGap: true }, "planning", true],
  [{ ...live, connection: "streaming", ...tooLong }, "idle", true],
  [
    { connection: "failed", requiredAction: true, lastEndReason: "errored" },
    "failed-transport",
    false,
  ],
  [{ serverStatus: "streaming" }, "idle", true],
  [{ serverStatus: "streaming", lastEndReason: "completed" }, "idle", false],
  [{ serverStatus: "streaming", lastEndReason: "stopped" }, "idle", false],
])("%o is %s, generating: %s", (inputs, state, isGenerating) => {
  expect(deriveTurn({ ...quiet, ...inputs })).toMatchObject({ state, isGenerating });
});

// Several rows set two errors to fix their rank: a refusal before the stream hides a generation
// error, and a composer error appears only once the thread's error is dismissed. The unknown code
// "new" gets no button, whereas "content_policy" gets Continue because there is a reply to go on
// from.
test.each<[Partial<TurnInputs>, string | null]>([
  [
    { preStreamError: { code: "rate_limited" }, ...tooLong },
    "Too many requests: Please wait a moment and try again. [Retry]",
  ],
  [{ preStreamError: { code: "not_found" } }, "Something went wrong: Please try again. [Retry]"],
  [
    { preStreamError: { code: "no_space" } },
    "No space selected: Select or create a space to start chatting. []",
  ],
  [{ generationError: { code: "new", message: "Odd" } }, "Something went wrong: Odd []"],
  [
    {
      generationError: { code: "content_policy", message: " No. " },
      continueAssistantMessageId: "reply",
    },
    "Request blocked: No. [Continue]",
  ],
  [{ ...tooLong, contentBodySettled: false }, null],
  [
    { ...tooLong, threadErrorDismissed: true, composerError: "Wait" },
    "Can't send this message: Wait []",
  ],
  [
    {
      serverStatus: "error",
      serverError: "Tovane is temporarily unavailable. Please try again in a moment.",
    },
    "Generation failed: Please try again in a moment. [Retry]",
  ],
  [{ serverStatus: "error", serverError: "", ...live }, null],
  [
    { clientAbandonedWithoutAnswer: true, lastFailure: "Watch failed: 500" },
    "Connection dropped: The live connection dropped before a reply was saved. [Retry]",
  ],
])("%o shows %s", (inputs, expected) => {
  const banner = deriveTurn({ ...quiet, ...inputs }).errorBanner;
  const labels = banner?.actions.map(({ label }) => label);
  // Without a banner the expression is null itself. An empty list of labels prints as `[]`.
  expect(banner && `${banner.title}: ${banner.message} [${labels}]`).toBe(expected);
});
