import { randomUUID } from "node:crypto";
import { once } from "node:events";
import { mkdtempSync } from "node:fs";
import { rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { findBrowser, startBrowser } from "#shared/device/chromium/browser-process.ts";
import type { DevToolsSession } from "#shared/device/chromium/devtools.ts";
import type { System } from "../contract.ts";
import { Switches } from "./switches.ts";

/** What a document sees that lays itself out by a script. */
const size = { width: 1024, height: 768 };

/** Views cannot be printed, so a second Chromium without a display opens the document for it. */
export const printToPdf: System["printToPdf"] = async (html, { readyWithinMs, ...options }) => {
  const program = findBrowser();
  const profile = mkdtempSync(join(tmpdir(), "print-"));
  try {
    const switches = new Switches();
    switches.set("headless");
    switches.set("user-data-dir", profile);
    const { devTools, process } = await startBrowser(program, switches.toArguments(), {});
    const ended = once(process, "exit");
    try {
      const { browser } = devTools;
      // Otherwise it could put files into the user's folder, and nobody would have asked for them.
      await browser.send("Browser.setDownloadBehavior", { behavior: "deny" });
      const blank = { url: "about:blank", ...size };
      const { targetId } = await browser.send("Target.createTarget", blank);
      const attached = await browser.send("Target.attachToTarget", { targetId, flatten: true });
      const page = devTools.session(attached.sessionId);
      await atMost(readyWithinMs, openDocument(page, html));
      const { data } = await page.send("Page.printToPDF", options);
      return Buffer.from(data, "base64");
    } finally {
      devTools.browser.tell("Browser.close");
      await ended;
    }
  } finally {
    // Its helpers may still be writing for a moment.
    await rm(profile, { recursive: true, force: true, maxRetries: 20 });
  }
};

/** As a file, it could draw other files of the user; under an address that others know, they could read it. */
async function openDocument(page: DevToolsSession, html: string) {
  const url = `https://${randomUUID()}.invalid/`;
  page.on("Fetch.requestPaused", ({ requestId }) =>
    page.tell("Fetch.fulfillRequest", {
      requestId,
      responseCode: 200,
      responseHeaders: [{ name: "Content-Type", value: "text/html; charset=utf-8" }],
      body: Buffer.from(html).toString("base64"),
    }),
  );
  // A question to the user would hold the page for good.
  page.on("Page.javascriptDialogOpening", () =>
    page.tell("Page.handleJavaScriptDialog", { accept: true }),
  );
  const loaded = new Promise<void>((resolve) => page.on("Page.loadEventFired", () => resolve()));
  await page.send("Page.enable");
  await page.send("Fetch.enable", { patterns: [{ urlPattern: url }] });
  const { errorText } = await page.send("Page.navigate", { url });
  if (errorText) throw new Error(`The document did not load: ${errorText}`);
  await Promise.race([loaded, page.ended]);
  const expression = "document.fonts.ready.then(() => true, () => true)";
  await page.send("Runtime.evaluate", { expression, awaitPromise: true });
}

async function atMost<Result>(limitMs: number, result: Promise<Result>): Promise<Result> {
  let timer: NodeJS.Timeout | undefined;
  const late = new Promise<never>((_, reject) => {
    const message = `The document was not ready to print after ${limitMs / 1000} seconds.`;
    timer = setTimeout(() => reject(new Error(message)), limitMs);
  });
  return Promise.race([result, late]).finally(() => clearTimeout(timer));
}
