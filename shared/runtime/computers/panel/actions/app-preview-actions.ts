import type { AppRuntime } from "../../../app-runtime.ts";
import { stopAppPreviewRows } from "../../../apps/app-tab/preview-intent.ts";

/** What the user can have done with the previews of apps that run on computers. */
export class AppPreviewActions {
  constructor(private readonly runtime: AppRuntime) {}

  async stopAppPreview(appId: string): Promise<void> {
    await stopAppPreviewRows(this.runtime, appId);
  }

  openAppPreview(appId: string, appName: string, spaceId: string) {
    this.runtime.panes.navigation.openResource({
      config: { type: "app", appId, appName, spaceId },
    });
  }
}
