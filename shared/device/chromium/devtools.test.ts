import { PassThrough } from "node:stream";
import { expect, test } from "vitest";
import { DevTools } from "./devtools.ts";

test("refuses a message at which Chromium would close its pipe, and sends the next", async () => {
  const output = new PassThrough();
  const { browser } = new DevTools(output, new PassThrough());
  const expression = "€".repeat(35 * 1024 * 1024);
  await expect(browser.send("Runtime.evaluate", { expression })).rejects.toThrow("too large");
  browser.tell("Browser.close");
  expect(String(output.read())).toContain("Browser.close");
});
