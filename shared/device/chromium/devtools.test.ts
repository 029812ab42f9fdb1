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

test.each([
  ["leaves out what a large request sends", "XHR", undefined, false],
  ["keeps what a document is asked for with", "Document", undefined, true],
  ["keeps what a page's own session is to send", "XHR", "page", true],
])("%s", async (_, resourceType, sessionId, isKept) => {
  const input = new PassThrough();
  const devTools = new DevTools(new PassThrough(), input);
  const session = sessionId ? devTools.session(sessionId) : devTools.browser;
  const paused = new Promise((resolve) => session.on("Fetch.requestPaused", resolve));
  const next = new Promise((resolve) => devTools.browser.on("Target.targetDestroyed", resolve));

  const body = '{"a":{"b":1},"postData":"","postDataEntries":[]}'.repeat(10_000);
  const headers = { postData: "a page may name one so" };
  const sent = { postData: body, hasPostData: true, postDataEntries: [{ bytes: btoa(body) }] };
  const usual = { url: "https://a.example/", method: "POST", headers };
  const paramsWith = (content: object) => ({
    requestId: "1",
    request: { ...usual, ...content, referrerPolicy: "origin" },
    resourceType,
  });
  const message = { method: "Fetch.requestPaused", params: paramsWith(sent), sessionId };
  const following = { method: "Target.targetDestroyed", params: { targetId: "2" } };
  const bytes = Buffer.from(`${JSON.stringify(message)}\0${JSON.stringify(following)}\0`);
  for (let start = 0; start < bytes.length; start += 0x10000) {
    input.write(bytes.subarray(start, start + 0x10000));
  }

  expect(await paused).toEqual(paramsWith(isKept ? sent : {}));
  expect(await next).toEqual(following.params);
});
