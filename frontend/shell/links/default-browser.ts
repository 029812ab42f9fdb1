import type { Shell } from "../shell.ts";

const webSchemes = ["http", "https"];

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
    const { app, system } = this.shell.host;
    for (const scheme of webSchemes) {
      if (!(await app.isDefaultProtocolClient(scheme)))
        await app.setAsDefaultProtocolClient(scheme);
    }
    if (this.shell.environment.platform === "win32")
      await system.openExternal("ms-settings:defaultapps").catch(() => {});
    return this.check();
  }
}

export function registerDefaultBrowserIpc({ calls, defaultBrowser }: Shell) {
  calls.handle("defaultBrowser:isDefault", () => defaultBrowser.check());
  calls.handle("defaultBrowser:requestDefault", () => defaultBrowser.request());
}
