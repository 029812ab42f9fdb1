/*
 * Checks the labels, subtitles and questions made from a tool's name and input. Most cases are
 * tables of exact texts, which cover both forms of input, each outcome of a call and names that
 * are not known. One test feeds unusable values into all tool namespaces, and the last one
 * switches the language.
 */
import { expect, test } from "vitest";
import { i18n } from "../locale/i18n.ts";
import { messageKey } from "../locale/message-key.ts";
import type { JsonRecord, ToolCallStatus } from "../types/chat.ts";
import { TOOL_NAMESPACES } from "../types/tool-vocabulary.ts";
import { TOOL_DISPLAY_CONFIG } from "./labels/display-config.ts";
import {
  formatToolCallLabel,
  questionTitleOf,
  toolActivityLabel,
  toolSubtitle,
} from "./tool-labels.ts";

/**
 * The names that replace ids in the labels. The blanks around "Trip" are there to show that a
 * title is trimmed.
 */
const context = {
  containerNames: new Map([["c", "Notes"]]),
  computerLabels: new Map([["m", "Laptop"]]),
  threadTitles: new Map([["t", " Trip "]]),
  currentDeviceLabel: "Desk",
};

test.each<[string, JsonRecord, ToolCallStatus, string]>([
  ["fs", { read: { path: "a.md", offset: 10, limit: 5 } }, "success", "Read a.md (lines 10–14)"],
  ["fs", { read: { path: "a.PNG", limit: 5 } }, "error", "Failed to view image a.PNG"],
  ["fs", { write: { path: "a", containerId: "c" } }, "cancelled", "Cancelled: Write Notes · a"],
  ["fs", { list: { container_drive_item_id: "c" } }, "running", "Open Notes"],
  ["desktop", { input_click: { x: 0, computerId: "m" } }, "running", "Click at (0, …) on Laptop"],
  ["computer", { action: "reset_password" }, "running", "Reset password"],
  ["terminal", { run: { command: "ls", description: "Look around" } }, "success", "Look around"],
  ["thread", { delete: { threadId: "t" } }, "success", 'Delete thread "Trip"'],
  ["secret", { move: { id: "s", environment: "prod" } }, "success", 'Move secret "s" → (unscoped)'],
  ["tab", { open: { type: "file", path: "a.md" } }, "running", "Open tab on Desk: a.md"],
  ["tab", { open: { type: "file", computerId: "unknown" } }, "running", "Open tab: file"],
  ["ai", { image_generate: { path: "a.png" } }, "error", "Failed to generate image: a.png"],
  ["git", { action: "toString" }, "running", "Git operation"],
  ["my_tool", {}, "cancelled", "Cancelled: My Tool"],
  ["constructor", {}, "success", "Constructor"],
])("%s with %j, %s, reads %j", (name, input, status, label) => {
  expect(formatToolCallLabel(name, input, status, context)).toBe(label);
});

// A value of 0 still makes a subtitle. A command given to the terminal's `read` makes none.
test.each<[string, JsonRecord, string | undefined]>([
  ["wait", { action: "", seconds: 0 }, "0s"],
  ["terminal", { command: "cd a && make", cwd: "/" }, "cd, make"],
  ["terminal", { read: { command: "ls" } }, undefined],
  ["ai", { image_generate: { prompt: "A cat" } }, "1024x1024 · A cat"],
])("%s with %j has the subtitle %j", (name, input, subtitle) => {
  expect(toolSubtitle(name, input)).toBe(subtitle);
});

// The object with a `toString` that is no function throws as soon as it is turned into a string,
// so a label that joins raw fields fails here.
test.each([undefined, null, 7, { toString: 1 }])("fields that hold %j break no label", (value) => {
  for (const name of TOOL_NAMESPACES) {
    for (const action of ["", "create", "read", "run", "move", "open", "enable", "set_policy"]) {
      // Whatever field a label reads, it gets the bad value. The action has to be a string: only
      // then does the normalizing step pass the proxy on instead of looking for its keys, of which
      // it has none.
      const input = new Proxy({}, { get: (_, key) => (key === "action" ? action : value) });
      const texts = [formatToolCallLabel(name, input), toolActivityLabel(name, input)];
      // `join` writes a missing subtitle as an empty text, so having none is allowed.
      expect([...texts, toolSubtitle(name, input)].join()).not.toMatch(/undefined|null|\[object/);
    }
  }
});

// The order of the sources: a title that the call brings along, then the tool's own question, then
// a general one with the tool's name.
test.each([
  [{ name: "appdev" }, "AI wants to develop an app"],
  [{ name: "health", input: { write_samples: {} } }, "AI wants to update health data"],
  [{ name: "terminal" }, 'Allow "Terminal"?'],
  [{ name: "db", meta: { requiredAction: { title: "Drop it?" } } }, "Drop it?"],
])("the question about %j is called %j", (call, title) => {
  expect(questionTitleOf({ input: {}, ...call } as never)).toBe(title);
});

test("a label is in the language of the moment", ({ onTestFinished }) => {
  const { locale } = i18n;
  // Registered before the language changes, so that it is restored for later tests even when the
  // expectation fails.
  onTestFinished(() => i18n.activate(locale));
  const messages = { [messageKey(TOOL_DISPLAY_CONFIG.fs.displayName.message)]: "Dateivorgang" };
  i18n.loadAndActivate({ locale: "de-CH", messages });
  expect(formatToolCallLabel("fs", {})).toBe("Dateivorgang");
});
