import { realpath, stat } from "node:fs/promises";
import { hostname, userInfo } from "node:os";
import { basename, extname, join } from "node:path";
import type { OpenDialogOptions } from "#platform/desktop/contract.ts";
import { hashHardwareId } from "#shared/device/device-id.ts";
import { toError } from "#shared/to-error.ts";
import type {
  ChosenFile,
  ChosenFolder,
  FileChoice,
  NothingChosen,
  OpenedPath,
} from "#shared/types/shell-dialogs.ts";
import type { Shell } from "../shell.ts";
import type { ShellWindow } from "../windows/shell-window.ts";

/** Files and folders of this device: the user chooses one, or sees a folder in the system's file manager. */
export function registerFileRoutes({ calls, environment, host, menuLabels }: Shell) {
  const choose = async (
    { window }: ShellWindow,
    options: OpenDialogOptions,
  ): Promise<ChosenFile | NothingChosen> => {
    try {
      const { canceled, filePaths } = await host.dialogs.open(window, options);
      const [path] = filePaths;
      if (canceled || !path) return { success: false, canceled: true };
      return { success: true, path, name: basename(path) };
    } catch (error) {
      return { success: false, error: toError(error).message };
    }
  };
  calls.registerWindowIpc(
    "dialog:openDirectory",
    async (window): Promise<ChosenFolder | NothingChosen> => {
      const chosen = await choose(window, { kind: "folder", title: menuLabels.of("selectFolder") });
      if (!chosen.success) return chosen;
      return { ...chosen, deviceId: hashHardwareId(`${hostname()}:${userInfo().username}`) };
    },
  );
  calls.registerWindowIpc<FileChoice>("dialog:openFile", (window, _, choice) =>
    choose(window, {
      kind: "file",
      title: choice?.title || menuLabels.of("selectFile"),
      filters: choice?.filters,
    }),
  );

  // The path may come from a row that any member can write. So it must never start a program.
  calls.handle("shell:openPath", async (_, given): Promise<OpenedPath> => {
    if (typeof given !== "string") throw new Error("A path is a text.");
    const path = given.startsWith("~") ? join(host.app.getPath("home"), given.slice(1)) : given;
    // A disk in a network may be silent, and no window does anything while this program waits.
    const found = await realpath(path).catch(() => null);
    if (!found) return { success: false, error: "Folder does not exist", path };
    // On macOS a program is a folder with an extension.
    const mayStart = environment.platform === "darwin" && extname(found);
    if (mayStart || !(await stat(found)).isDirectory()) {
      host.system.showItemInFolder(found);
      return { success: true, path };
    }
    const error = await host.system.openPath(found);
    return error ? { success: false, error } : { success: true, path };
  });
}
