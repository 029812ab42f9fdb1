/*
 * Photographs a tab on request and answers null whenever no picture can be had. takeScreenshot
 * looks up the tab and asks captureView first; if that answers null, captureArea has the window
 * photographed where the tab lies. The snapshot cache calls this through the runtime and scales
 * the result itself.
 */
import type { TabSignalsBridge } from "../../../../types/tab-signals.ts";
import type { AppRuntime } from "../../../app-runtime.ts";
import type { OpenTab } from "../open-tab.ts";
import type { TabSnapshot } from "./tab-snapshot-cache.ts";
import { TabsService } from "./tabs-service.ts";

/** In pixels; anything smaller shows nothing. */
const smallestSide = 8;

/** Takes pictures of tabs: a page in a native view by itself, all else out of the picture of the window. */
export class DesktopTabsService extends TabsService {
  constructor(
    runtime: AppRuntime,
    private readonly camera: TabSignalsBridge["snapshots"],
  ) {
    super(runtime);
  }

  override async takeScreenshot(
    snapshotKey: string,
    coversSecrets = false,
  ): Promise<TabSnapshot | null> {
    const tab = this.findTab(snapshotKey);
    if (!tab) return null;
    // Both captures are awaited inside the try, so a camera that rejects also ends as null.
    try {
      const image =
        (await this.captureView(tab, coversSecrets)) ??
        (await this.captureArea(tab, coversSecrets));
      if (!image) return null;
      const { dataUrl: uri, width, height, capturedAt } = image;
      return { uri, width, height, capturedAt };
    } catch {
      return null;
    }
  }

  private async captureView(tab: OpenTab, coversSecrets: boolean) {
    if (tab.type === "browser")
      return tab.showsPage ? this.camera.captureBrowserTab(tab.browserTabId, coversSecrets) : null;
    return tab.type === "app" ? this.camera.captureAppTab(tab.id, coversSecrets) : null;
  }

  /** In the place of a hidden tab the window shows another. */
  private async captureArea(tab: OpenTab, coversSecrets: boolean) {
    const { browser, panes } = this.runtime;
    const content = browser.tabContentElement(tab.id);
    // Below a page there is nothing to see.
    const hasPage = tab.type === "browser" && tab.showsPage;
    // If the native view of a page gave no picture, the window is not tried in its stead.
    if (!content || hasPage || !panes.isTabShown(tab.id)) return null;
    const place = content.querySelector("[data-webcontents-host]")?.getBoundingClientRect();
    // A host that is collapsed, say 300 by 0, gives way to the whole content of the tab.
    const { x, y, width, height } =
      place && isLarge(place) ? place : content.getBoundingClientRect();
    if (!isLarge({ width, height })) return null;
    const secrets = coversSecrets ? content.querySelectorAll<HTMLElement>("[data-secret]") : [];
    // The cover has to be on before the window is photographed, and comes off even if that fails.
    for (const { style } of secrets) style.setProperty("-webkit-text-security", "disc");
    const picture = await this.camera
      .captureShell({
        x: Math.max(0, Math.floor(x)),
        y: Math.max(0, Math.floor(y)),
        width: Math.ceil(width),
        height: Math.ceil(height),
      })
      .finally(() => {
        for (const { style } of secrets) style.removeProperty("-webkit-text-security");
      });
    // The shell may answer more than was asked for, with the wanted area as fractions of the
    // picture, which cutOut trims away.
    return picture && (await import("./tab-pictures.ts")).cutOut(picture);
  }
}

function isLarge({ width, height }: { width: number; height: number }): boolean {
  return width >= smallestSide && height >= smallestSide;
}
