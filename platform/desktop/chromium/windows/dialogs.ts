import { execFile, spawn } from "node:child_process";
import type {
  Dialogs,
  DialogTexts,
  FileFilter,
  OpenDialogOptions,
  OpenDialogResult,
  SaveDialogOptions,
  SaveDialogResult,
  Window,
} from "../../contract.ts";
import type { SystemWindow } from "./system-window.ts";
import type { ChromiumWindow } from "./window.ts";

/** File dialogs by `zenity`, which has them from the desktop's own toolkit. */
export class ChromiumDialogs implements Dialogs {
  /** The windows that have a dialog above them. */
  private readonly asking = new Set<Window>();
  texts: DialogTexts | null = null;

  constructor(private readonly windows: ReadonlySet<ChromiumWindow>) {}

  setTexts(texts: DialogTexts) {
    this.texts = texts;
    for (const { link } of this.windows) link.call("setTexts", texts);
  }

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
      "--title": this.texts?.save ?? "Save",
      "--filename": defaultPath,
      "--confirm-overwrite": confirmOverwrite,
    });
    return path ? { canceled: false, filePath: path } : { canceled: true };
  }

  showFailure(text: string) {
    const args = ["--error", "--no-markup", `--text=${text}`];
    // Without zenity nobody hears of it.
    spawn("zenity", args, { detached: true, stdio: "ignore" }).on("error", () => {});
  }

  /** Answers the chosen path, or undefined when the user cancels. */
  private async ask(
    parent: Window | null,
    filters: FileFilter[] = [],
    choices: Record<string, string | boolean | undefined>,
  ): Promise<string | undefined> {
    if (!parent) return choose(choices, filters);
    // A window takes clicks also below its dialog: this may be the second half of a double click.
    if (this.asking.has(parent)) return undefined;
    this.asking.add(parent);
    const closing = new AbortController();
    const stopListening = parent.on("closed", () => closing.abort());
    try {
      const window = await (parent as ChromiumWindow).systemWindow();
      return await choose(choices, filters, { window, signal: closing.signal });
    } finally {
      stopListening();
      this.asking.delete(parent);
    }
  }
}

function choose(
  choices: Record<string, string | boolean | undefined>,
  filters: FileFilter[],
  { window, signal }: { window?: SystemWindow; signal?: AbortSignal } = {},
): Promise<string | undefined> {
  const options = Object.entries(choices)
    .filter(([, value]) => value)
    .map(([name, value]) => (value === true ? name : `${name}=${value}`));
  const patterns = filters.map(({ name, extensions }) => {
    const endings = extensions.map((ending) => (ending === "*" ? "*" : `*.${ending}`));
    return `--file-filter=${name} | ${endings.join(" ")}`;
  });
  return new Promise((resolve, reject) => {
    const args = ["--file-selection", ...options, ...patterns];
    // In a Wayland session it would not come to the X server by itself, where the window is.
    const env = window?.holdDialogs ? { ...process.env, GDK_BACKEND: "x11" } : process.env;
    const dialog = execFile("zenity", args, { env, signal }, (error, stdout, stderr) => {
      process.off("exit", close);
      letGo?.();
      if (!error) return resolve(stdout.replace(/\n$/, ""));
      // Cancelling and some failures have the same code.
      const wasCanceled = error.code === 1 && !stderr.includes("cannot open display");
      if (wasCanceled || signal?.aborted) return resolve(undefined);
      reject(new Error(error.code === "ENOENT" ? "File dialogs need zenity." : stderr.trim()));
    });
    const letGo = window?.holdDialogs?.(dialog.pid);
    const close = () => dialog.kill();
    process.once("exit", close);
  });
}
