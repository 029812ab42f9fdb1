/*
 * Runs the name lookup over a table of calls: each row changes some fields of a successful
 * "automation" call that pauses id "a", and gives the id and name pairs expected back.
 */
import { expect, test } from "vitest";
import type { ToolCallSegment } from "../runtime/conversation/thread/records/segments.ts";
import { automationNamesFromToolCall } from "./automation-names.ts";

test.each<[Partial<ToolCallSegment>, object]>([
  [{ input: { update: { id: "a", name: " Digest " } } }, { a: "Digest" }],
  [{ resultItems: [{ id: "b", name: "Backup" }, { id: "c" }] }, { b: "Backup" }],
  [{ result: 'Paused automation "Digest".' }, { a: "Digest" }],
  [{ result: "- Other (id7)\n- Morning digest (a)" }, { a: "Morning digest" }],
  [{ result: '{"text": "no name"}' }, {}],
  [{ name: "file", resultRow: { id: "a", name: "notes.md" } }, {}],
])("%j names %j", (call, names) => {
  const paused = { type: "tool_call", id: "1", name: "automation", status: "success" } as const;
  // The row is spread last and replaces whole fields, so the first row's input has no top-level
  // id, and the last row can even change the tool.
  const found = automationNamesFromToolCall({
    ...paused,
    input: { action: "pause", id: "a" },
    ...call,
  });
  expect(Object.fromEntries(found)).toEqual(names);
});
