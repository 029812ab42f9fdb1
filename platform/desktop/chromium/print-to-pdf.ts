import { once } from "node:events";
import { mkdtempSync } from "node:fs";
import { rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { findBrowser, startBrowser } from "#shared/device/chromium/browser-process.ts";
import type { System } from "../contract.ts";
import { Switches } from "./switches.ts";

/** Views cannot be printed, so a second Chromium without a display opens the address for it. */
export const printToPdf: System["printToPdf"] = async (url, options) => {
  const profile = mkdtempSync(join(tmpdir(), "print-"));
  const switches = new Switches();
  switches.set("headless");
  switches.set("user-data-dir", profile);
  const { devTools, process } = await startBrowser(findBrowser(), switches.toArguments(), {});
  const ended = once(process, "exit");
  try {
    const { browser } = devTools;
    const { targetId } = await browser.send("Target.createTarget", { url: "about:blank" });
    const attached = await browser.send("Target.attachToTarget", { targetId, flatten: true });
    const page = devTools.session(attached.sessionId);
    await page.send("Page.enable");
    const loaded = new Promise<void>((resolve) => page.on("Page.loadEventFired", () => resolve()));
    // A question to the user would hold the page for good.
    page.on("Page.javascriptDialogOpening", () =>
      page.tell("Page.handleJavaScriptDialog", { accept: true }),
    );
    const { errorText } = await page.send("Page.navigate", { url });
    if (errorText) throw new Error(`${url} did not load: ${errorText}`);
    await Promise.race([loaded, page.ended]);
    const expression = "document.fonts.ready.then(() => true, () => true)";
    await page.send("Runtime.evaluate", { expression, awaitPromise: true });
    const { data } = await page.send("Page.printToPDF", options);
    return Buffer.from(data, "base64");
  } finally {
    devTools.browser.tell("Browser.close");
    await ended;
    // Its helpers may still be writing for a moment.
    await rm(profile, { recursive: true, force: true, maxRetries: 20 });
  }
};
