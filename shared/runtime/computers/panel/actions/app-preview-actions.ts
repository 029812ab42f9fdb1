import type { AppRuntime } from "../../../app-runtime.ts";

/** What the user can have done with the previews of apps that run on computers. */
export class AppPreviewActions {
  constructor(private readonly runtime: AppRuntime) {}

  async stopAppPreview(_appId: string): Promise<void> {}

  openAppPreview(appId: string, appName: string, spaceId: string) {
    this.runtime.panes.navigation.openResource({
      config: { type: "app", appId, appName, spaceId },
    });
  }
}
