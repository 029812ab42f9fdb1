/*
 * Compares the HTML and the copied text of the error screen with exact strings, without a page.
 * The cases cover how stack lines are split into coloured parts, that text from an error is
 * escaped, and what is left out when a part is absent.
 */
import { expect, test } from "vitest";
import {
  errorScreenCopyText,
  errorScreenHtml,
  errorScreenModel,
  stackBlockHtml,
  stackLineHtml,
} from "./error-screen.ts";

/**
 * Does not escape, so expected text must hold no markup characters.
 */
const span = (part: string, text: string) => `<span class="error-screen-${part}">${text}</span>`;
const at = `${span("indent", "")}${span("at", "at")} `;

// Only the first line is split at its colon. A line that is no frame keeps its indentation, as it
// is shown untrimmed.
test.each([
  ["TypeError: x is null", true, span("type", "TypeError") + span("msg", ": x is null")],
  ["plain words", true, span("msg", "plain words")],
  [
    "    at load (https://a.test/b.js:1:2)",
    false,
    `${at}${span("fn", "load")} ${span("dim", "(")}${span("loc", "https://a.test/b.js:1:2")}${span("dim", ")")}`,
  ],
  ["  at https://a.test/b.js:1:2", false, at + span("loc", "https://a.test/b.js:1:2")],
  ["  caused by: y", false, span("dim", "  caused by: y")],
])("colours the stack line %j", (line, isFirst, html) => {
  expect(stackLineHtml(line, isFirst)).toBe(html);
});

test("shows markup in an error as text", () => {
  const html = errorScreenHtml(errorScreenModel({ message: '<img src="x">', stack: "E: <b>&" }));
  expect(html).toContain("&lt;img src=&quot;x&quot;&gt;");
  expect(html).toContain(": &lt;b&gt;&amp;");
  // The word boundary lets the screen's own button tags pass.
  expect(html).not.toMatch(/<(img|b)\b/);
});

// A component stack alone is enough for the block to appear.
test("leaves out what it does not know", () => {
  expect(stackBlockHtml("", null)).toBe("");
  expect(stackBlockHtml(null, "\n at App")).toContain("Component stack");
  expect(errorScreenModel({ message: " " }).message).toBe("An unexpected error occurred");
  expect(errorScreenCopyText(errorScreenModel({ message: "m", stack: "s" }))).toBe(
    "Error: m\n\nStack:\ns",
  );
  expect(
    errorScreenCopyText(errorScreenModel({ message: "m", stack: "s", componentStack: "c" })),
  ).toBe("Error: m\n\nStack:\ns\n\nComponent stack:\nc");
});
