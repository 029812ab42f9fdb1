/*
 * Decides which window controls and sidebar parts to show, from the platform and the session.
 */
import type { AppRuntime } from "../app-runtime.ts";
import { detectPlatform } from "../frame/controls-layout.ts";
import { EmptyModule } from "../runtime-module.ts";

export class FramePlaceholder extends EmptyModule {
  readonly isFullScreen: boolean = false;
  readonly sidebarToggleVisible: boolean = false;
  readonly controlsLayout = detectPlatform();

  constructor(private readonly runtime: AppRuntime) {
    super();
  }

  get hasWindowControls(): boolean {
    return this.runtime.platform === "desktop";
  }

  /**
   * On desktop, a `mac` layout gives false and other layouts true. Elsewhere it is false, as there
   * are no controls to place.
   */
  get controlsOnRight(): boolean {
    return this.hasWindowControls && this.controlsLayout !== "mac";
  }

  get sidebarColumnVisible(): boolean {
    return this.showAppSidebar && !this.isFullScreen;
  }

  get showAppSidebar(): boolean {
    // A signed-out shell shows the sidebar too, so a login isn't required.
    return this.runtime.session.isLoggedInAsUser || this.runtime.hasSignedOutShell;
  }

  showSidebar() {}
}
