/*
 * Checks where the last section starts while an answer streams and after it ends.
 */
import { expect, test } from "vitest";
import type { RenderBlock } from "#shared/runtime/conversation/thread/display/blocks/render-block.ts";
import { startOfLastSection } from "./sections.ts";

const rows = ["user q1", "assistant-segment a1", "user q2", "user q3"].map((row) => {
  const [kind, messageId] = row.split(" ");
  return { kind, messageId } as RenderBlock;
});

// With a1 streaming, the search climbs from row 1 to q1 at 0; otherwise it stops at once on q3.
test.each([
  ["belong to the answer that is being written", ["a1"], 0],
  ["have the end of the list for themselves once nothing runs", [], 3],
])("questions without an answer %s", (_, streamingIds, start) => {
  expect(startOfLastSection(rows, streamingIds)).toBe(start);
});
