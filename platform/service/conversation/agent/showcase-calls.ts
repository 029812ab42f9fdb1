/*
 * Builds the tool calls that the showcase plays, as finished steps with fixed results. Calls that
 * need no more than a text come from a table and go first; those with edits, citations, rows,
 * embedded pages, errors or a cancellation are written out after them. Two small helpers fill in
 * the common fields, one of them adding the folder to file calls. The caller supplies the folder,
 * and the prompt supplies the message id and the address of the samples.
 */
import type { JsonRecord } from "#shared/types/chat.ts";
import { officeId } from "../../computers/hosted/office.ts";
import { startChild } from "./played-steps.ts";
import { liveSession, type Prompt } from "./script-writer.ts";
import type { ToolStep } from "./steps.ts";

/**
 * The child's call and the plan call both use this text, so a change here shows in both.
 */
export const planText =
  "# Showcase plan\n\n- [x] Draw the rows\n- [ ] Try them\n- [ ] Tell the team\n";

/** A file that the showcase changes in one line. */
export const greeting = {
  contextBefore: "export function greet(name: string): string {\n",
  removedText: '  return "Hello " + name;\n',
  insertText: '  return ["Hello", name].join(", ");\n',
  contextAfter: "}\n",
};

/** The tools that have no body of their own, each with an input and the text of its result. */
const plainCalls: [name: string, input: JsonRecord, result: string][] = [
  ["fs", { action: "read", path: "notes.md", offset: 1, limit: 3 }, "# Notes\n\nA first note."],
  ["fs", { action: "grep", pattern: "greet" }, "src/greet.ts:1"],
  ["terminal", { action: "run", command: "ls -l", computerId: officeId }, "total 4\nnotes.md"],
  ["browser", { action: "nav", url: "https://example.org/" }, "Example page"],
  ["desktop", { action: "list_displays" }, "One display, 1280 × 720"],
  ["git", { action: "status", path: "website" }, "Nothing to commit"],
  ["app", { action: "list" }, "No apps"],
  ["appdev", { action: "check", appName: "Planner" }, "No problems"],
  ["db", { action: "exec", sql: "SELECT count(*) FROM orders" }, "42"],
  ["space_search", { action: "messages", query: "plans" }, "Nothing was found."],
  ["skill", { action: "load", name: "Reports" }, "Loaded"],
  ["secret", { action: "list" }, "No secrets"],
  ["api_key", { action: "list" }, "No keys"],
  ["web_fetch", { url: "https://example.org/" }, "This domain is for use in examples."],
  ["result", { action: "read" }, "The rest of the page."],
  ["wait", { seconds: 1 }, ""],
  ["http_request", { method: "GET", url: "https://example.org/api" }, '{"ok":true}'],
  ["api_docs", { source: "Calendar", filter: "events" }, "GET /events"],
  ["computer", { action: "list" }, "Office"],
  ["tovane_docs", { action: "search", query: "automations" }, "Automations run on a schedule."],
  ["tab", { action: "list" }, "[]"],
  ["safety", { action: "policies" }, "No policies"],
  ["health", { action: "capabilities" }, "No health data"],
  ["ai", { action: "list", modality: "image" }, "Two models"],
  ["mode_request", { target: "work", reason: "This needs changes." }, "Switched"],
  ["subscribe", { action: "add", event: "thread.finished" }, "Subscribed"],
  ["message", { action: "attach", path: "notes.md" }, "Attached"],
  ["agent", { action: "list" }, "Tovane"],
  ["memory", { action: "list" }, "No memories"],
  ["tools", { action: "enable", names: ["git", "db"] }, "Enabled"],
  ["calendar__list_events", { day: "today", limit: 5 }, "No events"],
];

/**
 * The extra fields are spread last and replace whole fields, without merging. A call that passes
 * only meta keeps the result "Done", while one that passes a result has to give all of it, content
 * included.
 */
function call(name: string, input: JsonRecord, more?: Partial<ToolStep>): ToolStep {
  return { kind: "tool", name, input, result: { content: "Done" }, ...more };
}

/** A call of every tool, with a body of every kind. Their files lie in the folder. */
export function showcaseCalls({ id, samplesUrl }: Prompt, folderId: string): ToolStep[] {
  // The folder id is set after the input is spread, so it wins over an id that the input might
  // hold.
  const fs = (input: JsonRecord, more?: Partial<ToolStep>) =>
    call("fs", { ...input, container_drive_item_id: folderId }, more);
  // The removed text is left out on purpose of the destructuring: the content written is the file
  // after the change, while the hunk passed beside it carries both the old and the new line.
  // Building both from one greeting keeps them in step.
  const { contextBefore, insertText, contextAfter } = greeting;
  // The lines run from value0 to value59 and bring their own line ends, which is why they are
  // joined with nothing between them.
  const longFile = Array.from({ length: 60 }, (_, n) => `export const value${n} = ${n};\n`);
  // Each ending yields one source, so "org" gets the title "Example at .org". They go into the
  // meta of the first search; the second search has none and says that no page matched.
  const citations = ["org", "com", "net"].map((domain) => ({
    url: `https://example.${domain}/`,
    title: `Example at .${domain}`,
    text: "This domain is for use in examples.",
  }));

  // The table rows become steps in the order of the table. Of the two calls that set a plan, only
  // the first carries a row with the file and its content, so both forms appear.
  return [
    ...plainCalls.map(([name, input, content]) => call(name, input, { result: { content } })),

    fs({ action: "write", path: "src/values.ts", content: longFile.join("") }),
    fs(
      { action: "write", path: "src/greet.ts", content: contextBefore + insertText + contextAfter },
      { fileEdit: { id, editType: "fast-apply", hunks: [greeting] } },
    ),
    fs({ action: "delete", path: "obsolete.txt" }),
    fs({ action: "write", path: "archive.zip", encoding: "base64", content: emptyZip }),
    fs({ action: "read", path: "photo.jpg" }),

    call("web_search", { query: "example domains" }, { meta: { citations } }),
    call("web_search", { query: "nothing at all" }, { result: { content: "No page matched." } }),
    startChild("Check the figures", [{ text: "The figures are right." }], planText),
    call(
      "plan",
      { action: "set" },
      {
        result: {
          content: "The plan is set.",
          row: { containerDriveItemId: folderId, filePath: "showcase.plan.md", content: planText },
        },
      },
    ),
    call("plan", { action: "set" }),
    liveSession(id),
    call(
      "charts__show_chart",
      { kind: "bars", year: "last" },
      {
        meta: {
          embedUrl: `${samplesUrl}/result.html?height=200`,
          appToolDisplayName: "Show chart",
        },
      },
    ),
    call(
      "notes__summarize",
      { path: "notes.md", style: "short" },
      { meta: { markdown: "## Summary\n\n- A **first** note\n- [A link](https://example.org/)" } },
    ),
    call(
      "automation",
      { action: "create", name: "Morning report", schedule: "0 9 * * *", config: { mode: "work" } },
      { result: { content: "Created", row: { name: "Morning report", enabled: true } } },
    ),
    call("notify", {
      title: "The showcase is ready",
      body: "Every tool was called.",
      image: { url: `${samplesUrl}/photo.jpg` },
      action: { type: "file", containerId: folderId, filePath: "notes.md" },
    }),

    fs({ action: "read", path: "missing.md" }, { error: "Error: There is no missing.md." }),
    call("terminal", { action: "run", command: "sleep 600" }, { isCancelled: true }),
    call("", {}),
  ];
}

/**
 * An archive without entries consists of just the end record of the zip format: a signature of 4
 * bytes and 18 zero bytes, 22 in all, or 32 characters in base64. The constant may stand below the
 * function that uses it because it is read when that function is called, by which time the module
 * has loaded.
 */
const emptyZip = Buffer.concat([Buffer.from("PK\x05\x06"), Buffer.alloc(18)]).toString("base64");
