/*
 * Checks which action is read from a tool's input, and which kind of activity follows from it.
 */
import { expect, test } from "vitest";
import type { JsonRecord } from "../types/chat.ts";
import { activityKindOrOther } from "./activity-kinds.ts";
import { toolAction } from "./tool-input.ts";

// `_reason` does not count as a second key, so `grep` is still found beside it. An empty `action`
// already makes the input flat, and `read` is then not looked at. Two ordinary keys name no
// action, except that a terminal with a non-blank command runs it.
test.each<[string, JsonRecord, string, string]>([
  ["fs", { grep: { action: "write" }, _reason: "check" }, "grep", "searching"],
  ["fs", { list: true }, "list", "reading"],
  ["fs", { action: "", read: { path: "a.md" } }, "", "other"],
  ["fs", { action: "constructor" }, "constructor", "other"],
  ["fs", { command: "ls", description: "List" }, "", "other"],
  ["terminal", { cmd: "ls", description: "List" }, "run", "running"],
  ["terminal", { command: " ", description: "List" }, "", "other"],
  ["web_fetch", {}, "", "reading"],
  ["mail__web_fetch", {}, "", "other"],
])("%s with %j does %j, which is %s", (name, input, action, kind) => {
  expect(toolAction(name, input)).toBe(action);
  expect(activityKindOrOther(name, action)).toBe(kind);
});
