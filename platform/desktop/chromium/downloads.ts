import type { DevToolsSession } from "#shared/device/chromium/devtools.ts";
import type { Frames } from "./frames.ts";
import type { ChromiumPage } from "./page.ts";

/** Chromium has no place to show them in a window of ours, so each page tells of those that it has begun. */
export function followDownloads(browser: DevToolsSession, frames: Frames<ChromiumPage>) {
  const unfinished = new Map<string, (path: string | null) => void>();
  browser.on("Browser.downloadWillBegin", ({ frameId, guid, suggestedFilename }) => {
    const saved = new Promise<string | null>((resolve) => unfinished.set(guid, resolve));
    frames.find(frameId)?.page.fire("download", suggestedFilename, saved);
  });
  browser.on("Browser.downloadProgress", ({ guid, state, filePath }) => {
    if (state === "inProgress") return;
    unfinished.get(guid)?.(state === "completed" ? (filePath ?? null) : null);
    unfinished.delete(guid);
  });
  browser.tell("Browser.setDownloadBehavior", { behavior: "default", eventsEnabled: true });
}
