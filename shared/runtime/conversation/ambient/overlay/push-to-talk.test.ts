/*
 * Plays timed key events through the reducer and compares all it asks for, in order. Times are
 * plain numbers handed in, so no clock is needed.
 */
import { expect, test } from "vitest";
import { type PushToTalkEvent, reducePushToTalk, releasedState } from "./push-to-talk.ts";

// An outcome mixes intents with timer lengths, where 350 is the default wait for a second tap. In
// "tapped twice", the release at 100 is a tap, being under 250, and the one at 300 comes 200 after
// it and latches. The press at 9000 then sends on release.
test.each<[string, [PushToTalkEvent, time: number][], outcome: unknown[]]>([
  [
    "held",
    [
      ["down", 0],
      ["up", 400],
    ],
    ["startListen", "send"],
  ],
  [
    "tapped once",
    [
      ["down", 0],
      ["up", 100],
      ["timeout", 450],
    ],
    ["startListen", 350, "send"],
  ],
  [
    "tapped twice, and pressed once more",
    [
      ["down", 0],
      ["up", 100],
      ["down", 200],
      ["up", 300],
      ["down", 9000],
      ["up", 9050],
    ],
    ["startListen", 350, "latch", "send"],
  ],
  [
    "tapped, then held",
    [
      ["down", 0],
      ["up", 100],
      ["down", 200],
      ["timeout", 450],
      ["up", 600],
    ],
    ["startListen", 350, "send"],
  ],
  [
    "pressed with another key",
    [
      ["down", 0],
      ["other", 100],
      ["other", 130],
      ["up", 400],
    ],
    ["startListen", "drop"],
  ],
  [
    "pressed with another key while it listens on",
    [
      ["down", 0],
      ["up", 100],
      ["down", 200],
      ["up", 300],
      ["down", 5000],
      ["other", 5100],
      ["up", 5200],
      ["down", 9000],
      ["up", 9050],
    ],
    ["startListen", 350, "latch", "send"],
  ],
  [
    "let go without a press",
    [
      ["up", 100],
      ["timeout", 450],
      ["esc", 500],
    ],
    [],
  ],
  [
    "given up",
    [
      ["down", 0],
      ["esc", 100],
      ["up", 400],
    ],
    ["startListen", "cancel"],
  ],
])("a key that is %s", (_, events, outcome) => {
  let state = releasedState;
  const seen = events.flatMap(([event, time]) => {
    const step = reducePushToTalk(state, event, time);
    state = step.state;
    // Steps that ask for nothing leave no entry, so ignored events show up as a shorter list.
    return [step.intent, step.armTimeout].filter((value) => value !== undefined);
  });
  expect(seen).toEqual(outcome);
});
