import { execFile } from "node:child_process";
import type { Shell } from "../shell.ts";

const webSchemes = ["http", "https"];

const settingsWaitMs = 3000;

/** Whether the system opens web addresses with this program. */
export class DefaultBrowser {
  /** As the system has last answered; null before. */
  isDefault: boolean | null = null;

  constructor(
    private readonly shell: Pick<Shell, "host" | "environment">,
    private readonly onChange: () => void,
  ) {}

  async check(): Promise<boolean> {
    const { app } = this.shell.host;
    let isDefault = true;
    for (const scheme of webSchemes) isDefault &&= await app.isDefaultProtocolClient(scheme);
    const hasChanged = this.isDefault !== isDefault;
    this.isDefault = isDefault;
    if (hasChanged) this.onChange();
    return isDefault;
  }

  /** Answers whether that was enough: on Windows the user has the last word. */
  async request(): Promise<boolean> {
    const { app } = this.shell.host;
    for (const scheme of webSchemes) {
      if (!(await app.isDefaultProtocolClient(scheme)))
        await app.setAsDefaultProtocolClient(scheme);
    }
    if (this.shell.environment.platform === "win32") await this.openSystemSettings();
    return this.check();
  }

  async openSystemSettings(): Promise<void> {
    const { platform } = this.shell.environment;
    if (platform === "linux") return openLinuxSettings();
    const settings =
      platform === "win32"
        ? "ms-settings:defaultapps"
        : "x-apple.systempreferences:com.apple.preference.general";
    await this.shell.host.system.openExternal(settings).catch(() => {});
  }
}

export function registerDefaultBrowserIpc({ calls, defaultBrowser }: Shell) {
  calls.handle("defaultBrowser:isDefault", () => defaultBrowser.check());
  calls.handle("defaultBrowser:requestDefault", () => defaultBrowser.request());
  calls.handle("defaultBrowser:openSystemSettings", () => defaultBrowser.openSystemSettings());
}

/** Not every desktop shows something for it. */
function openLinuxSettings(): Promise<void> {
  return new Promise((resolve) => {
    const options = { timeout: settingsWaitMs };
    execFile("xdg-open", ["x-scheme-handler/http"], options, () => resolve());
  });
}
