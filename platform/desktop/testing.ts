import { rm } from "node:fs/promises";
import type { HostOptions } from "./contract.ts";
import { startChromiumHost } from "./index.ts";
import { makeUserData } from "./started-folder.ts";

/** Chromium for the tests of one file, with a folder of its own that goes when it has ended. */
export function startTestHost(options: Partial<HostOptions> = {}) {
  const userData = makeUserData();
  let exit = () => {};
  const ended = new Promise<void>((resolve) => {
    exit = resolve;
  });
  const host = startChromiumHost({
    name: "Test",
    version: "1.0.0",
    isPackaged: false,
    appPath: "",
    resourcesPath: "",
    argv: [],
    headless: true,
    onExit: exit,
    ...options,
  });
  host.app.setUserDataPath(userData);
  // These parts of Chromium need no process of their own here, and each takes as long to start as a page.
  host.app.setSwitch("in-process-gpu");
  host.app.setSwitch("enable-features", "NetworkServiceInProcess2");
  host.app.setSwitch("disable-features", "StorageServiceOutOfProcess");
  const quit = () => {
    host.app.quit();
    return ended;
  };
  return {
    host,
    userData,
    quit,
    async end() {
      await quit();
      // Chromium may still be writing while it ends, and `rmSync` would not look for new files when it tries again.
      await rm(userData, { recursive: true, force: true, maxRetries: 20 });
    },
  };
}
