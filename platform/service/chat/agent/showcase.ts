/*
 * Builds one reply that goes through every kind of text and every outcome of a call. A thought and
 * a summary come first, then one successful call for each entry of `sampleInputs`, then a failed
 * and a cancelled one. Words and calls have no pause, so the length of the reply costs no waiting.
 * It fits the table of mock scripts although it takes the writer alone.
 */
import type { JsonRecord } from "#shared/types/chat.ts";
import type { ScriptWriter } from "./script-writer.ts";
import type { Script, ToolStep } from "./steps.ts";

/** An input for every tool that there is. */
const sampleInputs: Record<string, JsonRecord> = {
  browser: { action: "navigate", url: "https://example.com" },
  desktop: { action: "screenshot" },
  fs: { action: "read", path: "notes.md" },
  git: { action: "status" },
  app: { action: "list" },
  appdev: { action: "logs" },
  db: { action: "query", sql: "SELECT 1" },
  space_search: { query: "plans" },
  skill: { action: "list" },
  secret: { action: "list" },
  api_key: { action: "list" },
  thread: { action: "list" },
  web_search: { query: "weather tomorrow" },
  web_fetch: { url: "https://example.com" },
  result: { action: "read" },
  wait: { seconds: 1 },
  http_request: { method: "GET", url: "https://example.com/api" },
  api_docs: { action: "search", query: "pages" },
  computer: { action: "list" },
  terminal: { action: "run", command: "ls -l" },
  tovane_docs: { action: "search", query: "automations" },
  tab: { action: "list" },
  safety: { action: "list" },
  health: { action: "query" },
  ai: { action: "list_models" },
  automation: { action: "list" },
  mode_request: { target: "work", reason: "This needs changes." },
  plan: { action: "get" },
  subscribe: { action: "list" },
  notify: { title: "Showcase", body: "Every tool was called." },
  message: { action: "send", text: "Hello" },
  agent: { action: "list" },
  memory: { action: "list" },
  tools: { action: "search", query: "calendar" },
};

/** All that a reply can hold, at once. */
export function showcase(writer: ScriptWriter): Script {
  // The calls follow the order of the table, and a tool added there appears here by itself. A
  // result without `error` or `isCancelled` makes `playCallResult` end the call as a success.
  const finishedCalls = Object.entries(sampleInputs).map(
    ([name, input]): ToolStep => ({ kind: "tool", name, input, result: { content: "Done" } }),
  );
  // The texts are numbered in the order of this list, 1 to 3 for the thought up to 10 to 12 for
  // the last line. Failure and cancelling need a step each, because `playCallResult` looks at
  // `error` first and would pass over `isCancelled` on the same step.
  return [
    writer.say("A thought.", "thinking", 0),
    writer.say("A summary.", "summary", 0),
    writer.say("Every tool follows.", "text", 0),
    ...finishedCalls,
    {
      kind: "tool",
      name: "fs",
      input: { action: "read", path: "missing.md" },
      error: "There is no missing.md.",
    },
    {
      kind: "tool",
      name: "terminal",
      input: { action: "run", command: "sleep 600" },
      isCancelled: true,
    },
    writer.say("That was all of them.", "text", 0),
  ];
}
