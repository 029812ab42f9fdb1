import { execFile } from "node:child_process";
import type {
  Dialogs,
  FileFilter,
  OpenDialogOptions,
  OpenDialogResult,
  SaveDialogOptions,
  SaveDialogResult,
  Window,
} from "../contract.ts";
import type { ChromiumWindow } from "./window.ts";

/** File dialogs by `zenity`, which has them from the desktop's own toolkit. */
export class ChromiumDialogs implements Dialogs {
  async open(
    parent: Window | null,
    { title = "Open", kind, filters }: OpenDialogOptions,
  ): Promise<OpenDialogResult> {
    const path = await this.ask(parent, filters, {
      "--directory": kind === "folder",
      "--title": title,
    });
    return path ? { canceled: false, filePaths: [path] } : { canceled: true, filePaths: [] };
  }

  /** Its dialog always lets the user make folders. */
  async save(
    parent: Window | null,
    { defaultPath, filters, confirmOverwrite = true }: SaveDialogOptions,
  ): Promise<SaveDialogResult> {
    const path = await this.ask(parent, filters, {
      "--save": true,
      "--title": "Save",
      "--filename": defaultPath,
      "--confirm-overwrite": confirmOverwrite,
    });
    return path ? { canceled: false, filePath: path } : { canceled: true };
  }

  /** Answers the chosen path, or undefined when the user cancels. */
  private async ask(
    parent: Window | null,
    filters: FileFilter[] = [],
    choices: Record<string, string | boolean | undefined>,
  ): Promise<string | undefined> {
    const above = await (parent as ChromiumWindow | null)?.nativeId();
    const options = Object.entries(above ? { ...choices, "--attach": String(above) } : choices)
      .filter(([, value]) => value)
      .map(([name, value]) => (value === true ? name : `${name}=${value}`));
    const patterns = filters.map(({ name, extensions }) => {
      const endings = extensions.map((ending) => (ending === "*" ? "*" : `*.${ending}`));
      return `--file-filter=${name} | ${endings.join(" ")}`;
    });
    return choose([...options, ...patterns]);
  }
}

function choose(options: string[]): Promise<string | undefined> {
  return new Promise((resolve, reject) => {
    const dialog = execFile("zenity", ["--file-selection", ...options], (error, stdout, stderr) => {
      process.off("exit", close);
      if (!error) return resolve(stdout.replace(/\n$/, ""));
      // Cancelling and some failures have the same code.
      const wasCanceled = error.code === 1 && !stderr.includes("cannot open display");
      if (wasCanceled) return resolve(undefined);
      reject(new Error(error.code === "ENOENT" ? "File dialogs need zenity." : stderr.trim()));
    });
    const close = () => dialog.kill();
    process.once("exit", close);
  });
}
