import { cpSync, existsSync, renameSync, rmSync } from "node:fs";
import { startedFolder } from "#platform/desktop/started-folder.ts";
import { findBrowser } from "#shared/device/chromium/browser-process.ts";

/** Makes what the Chromiums and the databases of all tests begin with. */
export async function setup() {
  await Promise.all([
    // They begin in empty folders otherwise, and those that need Chromium say what is wrong with it.
    makeStartedFolder().catch(() => {}),
    makeEmptyDatabase(),
  ]);
}

/** On a busy machine that takes longer than a test may. */
async function makeEmptyDatabase() {
  if (existsSync(`${import.meta.dirname}/../../node_modules/.cache/empty-database`)) return;
  const { postgresScript } = await import("./programs.ts");
  await postgresScript();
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
