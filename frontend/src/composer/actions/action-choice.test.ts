/*
 * Pins down which buttons chooseActions offers, and in which order, for an empty and a filled
 * composer. Rows with several flags fix the precedence: recording beats stopping and editing, and
 * copying beats browsing.
 */
import { expect, test } from "vitest";
import { type ActionState, chooseActions } from "./action-choice.ts";

test.each<[Partial<ActionState>, empty: string, filled: string]>([
  [{}, "voice", "voice send"],
  [{ canStop: true }, "stop", "voice send"],
  [{ canStop: true, isEditMode: true }, "stop", "save"],
  [{ isEditMode: true }, "voice", "save"],
  [{ isCopyMode: true, isBrowseMode: true }, "", "copy"],
  [{ isBrowseMode: true }, "", "go"],
  [{ voiceOnly: true, canStop: true }, "voice", "voice"],
  [{ isRecording: true, canStop: true, isEditMode: true }, "voice", "voice"],
])("with %j an empty composer offers %j, a filled one %j", (state, ...expected) => {
  // False comes first, to match the order of the two expected strings.
  const offered = [false, true].map((hasContent) => chooseActions({ ...state, hasContent }));
  expect(offered.map((actions) => actions.join(" "))).toEqual(expected);
});
