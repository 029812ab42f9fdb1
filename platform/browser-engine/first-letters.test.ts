// @vitest-environment happy-dom
import { expect, test, vi } from "vitest";
import { createMemoryHost } from "#platform/desktop/memory/host.ts";
import { writeFirstLetters } from "./beside/first-letters.ts";
import { keepFirstLetters } from "./first-letters.ts";

/**
 * Shares only its origin with the form in the first row, so that row proves that origins are
 * compared and not whole addresses.
 */
const named = "https://a.example/sign-in";

// The columns are the address the opener names, the one that arrives, and whether the letters are
// written. A null address means that no will-frame-navigate is fired.
test.each([
  ["the page that its opener names", named, "https://a.example/form", true],
  ["one of a site to which that leads on", named, "https://b.example/", false],
  ["one to which the user goes", null, named, false],
])("what is typed in an empty window goes to %s: %s", async (_, address, arrived, isWritten) => {
  const host = createMemoryHost();
  await host.app.whenReady();
  const size = { width: 800, height: 600 };
  const { page } = host.windows.create({ ...size, show: true, page: { role: "guest" } });
  const scripts: string[] = [];
  // Scripts are collected instead of run.
  host.answers.script = (_, code) => void scripts.push(code);
  keepFirstLetters(page);
  host.fire(page, "told", JSON.stringify({ type: "first-letters", text: "pass" }));
  if (address) {
    const frame = { id: "", url: "about:blank" };
    const details = { url: address, isMainFrame: true, isPressed: false, frame };
    host.fire(page, "will-frame-navigate", details as never, () => {});
  }
  host.fire(page, "did-navigate", arrived, 200, "OK");
  // The script is run only after the frames have been awaited, so pending promises must settle
  // before the check.
  await new Promise(setImmediate);
  expect(scripts.some((script) => script.includes('"pass"'))).toBe(isWritten);
});

test("a site to which the page has led on meanwhile gets nothing", () => {
  const write = vi.fn();
  // Replaces the document's command with one that records its calls.
  Object.assign(document, { execCommand: write });
  const field = document.createElement("textarea");
  document.body.append(field);
  // This document doesn't know what can be written in.
  Object.assign(field, { matches: () => true });
  field.focus();
  writeFirstLetters("pass", "https://a.example");
  expect(write).not.toHaveBeenCalled();
  // The same field with the right origin does get the text, which shows that the origin alone held
  // back the first call.
  writeFirstLetters("pass", location.origin);
  expect(write).toHaveBeenCalledWith("insertText", false, "pass");
});
