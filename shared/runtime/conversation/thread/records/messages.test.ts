/*
 * Checks the way from database rows to messages with deliberately damaged data, and the round trip
 * of a tool call between its stored and its loaded form.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { toLocalMessageRow, toThreadMessages } from "./messages.ts";
import { segmentFromRow, toStoredSegmentContent } from "./segments.ts";

test("rows become messages in their order, without what is empty or cannot be read", () => {
  // The warnings are expected, so they are silenced and counted; the spy is removed even if the
  // test fails.
  const warn = vi.spyOn(console, "warn").mockImplementation(() => {});
  onTestFinished(() => warn.mockRestore());
  const _segments = JSON.stringify([
    { id: "call", type: "tool_call", order: 5, content: '{"name":"fs"}' },
    { id: "empty", type: "text", order: 1, content: '{"text":""}' },
    { id: "broken", type: "text", order: 2, content: "{" },
    { id: "unknown", type: "song", order: 3, content: "{}" },
    null,
    { id: "text", type: "text", order: 0, content: '{"text":"Hello"}' },
  ]);
  // `_segments` holds an object instead of a list and `config` is cut off. The message must
  // survive both, with no segments and a null config.
  const rows = [
    { id: "unnumbered", _segments: "{}", config: "{" },
    { id: "second", global_message_order: 5, _segments },
    { id: "first", global_message_order: 2, files: '[{"path":"a"}]' },
  ];
  expect(toThreadMessages(rows.map(toLocalMessageRow))).toMatchObject([
    { id: "first", files: [{ path: "a" }] },
    { id: "second", segments: [{ content: "Hello" }, { id: "call", input: {} }] },
    { id: "unnumbered", segments: [], config: null },
  ]);
  // Only `broken` and `unknown` warn. The empty text and the null entry are dropped silently.
  expect(warn).toHaveBeenCalledTimes(2);
});

test.each([{ result: { content: "ok", total: 1 } }, { result: { row: { id: 1 } } }, {}])(
  "a call with %j is stored as it was read",
  (more) => {
    const call = { toolCallId: "c", name: "fs", input: { a: 1 }, status: "success" };
    const content = { ...call, category: "standard", _fileEdit: { id: "e" }, ...more };
    const segment = segmentFromRow({ id: "row", type: "tool_call", order: 0, content });
    // `toEqual` ignores undefined fields, so the absent `errorText` and `meta` do not disturb the
    // comparison.
    expect(toStoredSegmentContent(segment)).toEqual(content);
  },
);
