import { cpSync, existsSync, renameSync, rmSync } from "node:fs";
import { startedFolder } from "#platform/desktop/started-folder.ts";
import { findBrowser } from "#shared/device/chromium/browser-process.ts";

/** Makes what the Chromiums of all tests begin with. */
export async function setup() {
  // They begin in empty folders otherwise, and those that need Chromium say what is wrong with it.
  await makeStartedFolder().catch(() => {});
}

async function makeStartedFolder() {
  const started = startedFolder(findBrowser());
  if (existsSync(started)) return;
  const { startTestHost } = await import("#platform/desktop/testing.ts");
  const { host, userData, quit, end } = startTestHost();
  await host.app.whenReady();
  const page = { role: "shell" };
  const window = host.windows.create({ width: 800, height: 600, show: true, page });
  await window.page.loadURL("about:blank");
  await quit();
  const unfinished = `${started}-${process.pid}`;
  cpSync(userData, unfinished, { recursive: true });
  try {
    renameSync(unfinished, started);
  } catch {
    // Another run has made one meanwhile.
    rmSync(unfinished, { recursive: true });
  }
  await end();
}
