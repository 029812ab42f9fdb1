/*
 * Gives the program's dock place its icon and a menu with one entry, or hides it in end-to-end and
 * headless runs. The calls go through the `dock` getter and `attempt`, so callers need not check
 * the platform first.
 */
import { join } from "node:path";
import type { Dock, Image } from "#platform/desktop/contract.ts";
import { attempt } from "#shared/attempt.ts";
import type { Shell } from "../shell.ts";

/** The program's place in the dock, which only macOS has. Nothing here ever throws. */
export class ProgramDock {
  constructor(private readonly shell: Shell) {}

  setUp() {
    const { host, environment } = this.shell;
    if (environment.isE2E || environment.isHeadless) {
      attempt(() => this.dock?.hide());
      return;
    }
    const path = join(host.app.resourcesPath, "public", `${environment.iconName}.png`);
    this.setIcon(host.images.fromPath(path));
    attempt(() =>
      this.dock?.setMenu([{ label: "New Window", click: () => void this.shell.openWindow() }]),
    );
  }

  setIcon(image: Image) {
    attempt(() => this.dock?.setIcon(image));
  }

  /**
   * Undefined except on darwin, which turns the `?.` calls above into nothing elsewhere.
   */
  private get dock(): Dock | undefined {
    const { host, environment } = this.shell;
    return environment.platform === "darwin" ? host.app.dock : undefined;
  }
}
