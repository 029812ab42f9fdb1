import { expect, test } from "vitest";
import type { JsonRecord } from "../../../../types/chat.ts";
import { ToolInputReader } from "./tool-input-reader.ts";

test.each<[string, string, JsonRecord]>([
  ["fs", '{"action":"write","path":"a.m', { action: "write" }],
  [
    "fs",
    String.raw`{"action": "write", "path": "a\"b", "content": "x\\n\n\u00e4\u00`,
    { action: "write", path: 'a"b', content: "x\\n\nä" },
  ],
  ["fs", '{"write":{"content":"done","path":"a"', { action: "write", content: "done", path: "a" }],
  ["fs", '{"path":"a","action":"write","content":"x', { action: "write", path: "a", content: "x" }],
  [
    "fs",
    String.raw`{"action":"write","content":"{\"path\":\"no\"}`,
    { action: "write", content: '{"path":"no"}' },
  ],
  ["git", '{"action":"write","path":"a","content":"x', { action: "write", path: "a" }],
  ["fs", '{"read":{"lines":[1,2]},"_reason":"r"}', { action: "read", lines: [1, 2], _reason: "r" }],
  ["fs", '{"list":true}', { action: "list", list: true }],
  ["fs", '{"path":"a","content":"b"}', { path: "a", content: "b" }],
])("%s reads %s, however it is cut", (name, text, expected) => {
  for (const size of [1, 3, text.length]) {
    const reader = new ToolInputReader();
    let input: JsonRecord = {};
    for (let at = 0; at < text.length; at += size) {
      reader.push(text.slice(at, at + size));
      input = reader.inputOf({ type: "tool_call", id: "call", status: "running", name, input });
    }
    expect(input).toEqual(expected);
  }
});
