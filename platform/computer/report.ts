import { accessSync, constants } from "node:fs";
import { userInfo } from "node:os";
import { delimiter, join } from "node:path";
import type { ComputerReport } from "#shared/types/computer-line.ts";
import type { Methods } from "./calls.ts";
import type { Places } from "./places.ts";

const screen = {
  desktop: { available: true, workspace: { virtual: true, create: true } },
  liveSession: {
    ...{ view: true, pointer: true, keyboard: true, scroll: true, clipboard: true },
    sourceKind: "desktop",
  },
};

/** What the service writes into this computer's row. */
export function describeComputer(
  { home }: Places,
  methods: Methods,
  { PATH = "" }: Record<string, string>,
): ComputerReport {
  const clone = isProgram("git", PATH);
  const no = { show: false, canEnable: false };
  // The service has a screen for each computer on which a desktop program can be started.
  const hasScreen = "app-lifecycle.open" in methods;
  const config = {
    canRunProcesses: true,
    canHostRepos: clone,
    canHostAppWorkspace: true,
    git: { clone },
    terminals: { show: true, canCreate: true },
    browsers: { show: true, canConnect: true },
    ...(hasScreen && screen),
    snapshots: no,
    workspacePath: { show: true, canEdit: true },
    deviceMethods: { runtime: "daemon", methods: Object.keys(methods) },
  };
  return {
    config: JSON.stringify(config),
    platform: process.platform,
    os_username: userInfo().username,
    workspace_path: home,
    current_daemon_version: import.meta.env.BUILD_NUMBER,
  };
}

/** Whether there is a program at this path or, for a mere name, in one of the folders of `PATH`. */
export function isProgram(name: string, path: string): boolean {
  const folders = name.includes("/") ? [""] : path.split(delimiter);
  return folders.some((folder) => {
    try {
      accessSync(join(folder, name), constants.X_OK);
      return true;
    } catch {
      return false;
    }
  });
}
