/*
 * Pins the exact colours of the default face in both themes, the fallback for an unreadable colour
 * and the blink timing of one seed, so that a changed mixing share or hash shows up here.
 */
import { expect, test } from "vitest";
import { DEFAULT_AGENT_AVATAR } from "../../../types/avatar.ts";
import { agentFacePalette, blinkTiming } from "./agent-face.ts";

test("draws the default face in both themes with eyes that stand out", () => {
  expect(agentFacePalette(DEFAULT_AGENT_AVATAR, "light")).toEqual({
    screenStart: "#f4f4f4",
    screenEnd: "#e9e9e9",
    headStart: "#d4d4d4",
    headEnd: "#bdbdbd",
    ring: "#aeaeae",
    feature: "#0b0b0b",
    pupil: "#fafafa",
  });
  expect(agentFacePalette(DEFAULT_AGENT_AVATAR, "dark")).toEqual({
    screenStart: "#151515",
    screenEnd: "#101010",
    headStart: "#4a4a4a",
    headEnd: "#2f2f2f",
    ring: "#7e7e7e",
    feature: "#f5f5f5",
    pupil: "#0b0b0b",
  });
});

test("takes the default for a colour that it can't read", () => {
  const broken = { ...DEFAULT_AGENT_AVATAR, faceColor: "red" };
  expect(agentFacePalette(broken, "dark")).toEqual(agentFacePalette(DEFAULT_AGENT_AVATAR, "dark"));
});

// The cycle is 4200 ms plus a remainder, here 795, and the start lies within it.
test("lets each face blink in its own time", () => {
  expect(blinkTiming("face:r1")).toEqual({ cycleMs: 4995, startMs: 1410 });
});
