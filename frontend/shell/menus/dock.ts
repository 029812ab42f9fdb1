import { join } from "node:path";
import type { Dock, Image } from "#platform/desktop/contract.ts";
import { attempt } from "#shared/attempt.ts";
import type { Shell } from "../shell.ts";

/** The program's place in the dock, which only macOS has. Nothing here ever throws. */
export class ProgramDock {
  private image: Image | null = null;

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
    this.image = image;
    this.applyIcon();
  }

  /** A window that floats above all others hides the dock, and takes neither that nor the icon back. */
  async restore() {
    const { dock } = this;
    if (dock && attempt(() => dock.isVisible()) === false) {
      // An icon that comes before the dock does is lost.
      await attempt(() => dock.show())?.catch(() => {});
    }
    this.applyIcon();
  }

  private get dock(): Dock | undefined {
    const { host, environment } = this.shell;
    return environment.platform === "darwin" ? host.app.dock : undefined;
  }

  private applyIcon() {
    const { image } = this;
    if (image) attempt(() => this.dock?.setIcon(image));
  }
}
