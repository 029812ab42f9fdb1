import type { InstalledExtension } from "#platform/browser-engine/contract.ts";
import type { View, WebContents } from "#platform/desktop/contract.ts";
import { listOf } from "#shared/json.ts";
import { toError } from "#shared/to-error.ts";
import type { OpenSidePanel } from "#shared/types/extension-bridge.ts";
import type { TabPlacement } from "../browser/tab-placements.ts";
import type { Shell } from "../shell.ts";
import { toAarrggbb, toOpaqueHex } from "../views/app-frame-underlay.ts";
import { pageColorScript } from "../views/page-scripts.ts";
import { ViewManager } from "../views/view-manager.ts";
import type { ShellWindow } from "../windows/shell-window.ts";
import { createExtensionView, extensionPageUrl } from "./extension-view.ts";
import { closeScript, tellCloseScript } from "./popup-scripts.ts";

/** The worker of an extension may still be starting, or its process has ended. */
const maxLoadAttempts = 4;
const RETRY_DELAY_MS = 250;

export interface SidePanel {
  placement: TabPlacement;
  extension: InstalledExtension;
  path: string;
}

/**
 * The pages that extensions show beside those of a window's tabs. Each lasts until it is closed or its tab is: behind
 * another tab it keeps what was typed there, and while the client loads anew too.
 */
export class BrowserSidePanelManager extends ViewManager {
  private readonly byTab = new Map<string, SidePanel>();
  /** Behind pages that leave their own ground unpainted. */
  private readonly canvasColors = new Map<string, string>();

  constructor(shell: Shell) {
    super(shell, "panel");
  }

  override close() {
    super.close();
    for (const browserTabId of [...this.byTab.keys()]) this.endView(browserTabId);
  }

  /** As the client knows them. */
  get list(): OpenSidePanel[] {
    return Array.from(this.byTab, ([browserTabId, { extension }]) => ({
      browserTabId,
      appId: extension.browserExtensionId,
      title: extension.name,
    }));
  }

  get panels(): SidePanel[] {
    return [...this.byTab.values()];
  }

  panelOf(browserTabId: string): SidePanel | undefined {
    return this.byTab.get(browserTabId);
  }

  /** What it shows already stays as it is. */
  open(panel: SidePanel) {
    const { browserTabId } = panel.placement;
    const last = this.byTab.get(browserTabId);
    const isSame = last?.extension === panel.extension;
    if (isSame && last.path === panel.path) return;
    if (last && !isSame) this.endView(browserTabId);
    this.byTab.set(browserTabId, panel);
    if (!isSame) {
      const view = createExtensionView(this.shell, panel.placement, panel.extension, {
        role: "extension-panel",
        mainWorldScripts: [closeScript],
        besideScripts: [tellCloseScript],
      });
      this.takePanelView(browserTabId, view);
      this.tellClient();
    }
    void this.load(panel);
  }

  closePanel(browserTabId: string) {
    if (!this.byTab.delete(browserTabId)) return;
    this.endView(browserTabId);
    this.forgetTab(browserTabId);
    this.tellClient();
  }

  /** Another window has the tab now. */
  movePanel(browserTabId: string, { browserSidePanel: target }: ShellWindow) {
    const panel = this.byTab.get(browserTabId);
    const view = this.releaseView(browserTabId);
    if (!panel || !view) return;
    this.byTab.delete(browserTabId);
    this.forgetTab(browserTabId);
    this.tellClient();
    this.shellWindow.window.content.remove(view);
    target.byTab.set(browserTabId, panel);
    target.takePanelView(browserTabId, view);
    target.tellClient();
  }

  /** The user goes on there. */
  focusPanel(browserTabId: string) {
    this.shellWindow.focusReconciler.workIn(`sidePanel:${browserTabId}`);
  }

  /** A hidden one keeps what was typed there. */
  override listDiscardCandidates() {
    return [];
  }

  discardView() {}

  protected override colorBehind(browserTabId: string): string {
    return this.canvasColors.get(browserTabId) ?? super.colorBehind(browserTabId);
  }

  private takePanelView(browserTabId: string, view: View) {
    const { browserTabs, focusReconciler } = this.shellWindow;
    const care = this.takeView(browserTabId, view, () =>
      // The user is at the tab beside which it lies.
      browserTabs.sendToRenderer("browser:onPageFocused", { tabId: browserTabId }),
    );
    const leave = () => focusReconciler.leave(`sidePanel:${browserTabId}`);
    care.add(
      view.page.on("tab-end", leave),
      // Its only word is that it closes.
      view.page.on("told", () => this.closePanel(browserTabId)),
      view.page.on("dom-ready", () => void this.matchCanvas(browserTabId, view.page)),
      view.page.on("render-process-gone", () => {
        const panel = this.byTab.get(browserTabId);
        if (panel) void this.load(panel);
      }),
    );
    this.shellWindow.addContentChild(view);
  }

  private async load(panel: SidePanel, attempt = 1): Promise<void> {
    const { extension, path, placement } = panel;
    const isWanted = () => this.byTab.get(placement.browserTabId) === panel;
    const page = this.views.get(placement.browserTabId)?.page;
    if (!page || !isWanted()) return;
    try {
      await page.loadURL(extensionPageUrl(extension.extensionId, path));
    } catch (error) {
      if (!isWanted() || attempt === maxLoadAttempts) return;
      console.warn("[browser-side-panel] load failed", { attempt, error: toError(error).message });
      this.shell.clock.after(RETRY_DELAY_MS * attempt, () => void this.load(panel, attempt + 1));
    }
  }

  /** It goes with the colour of the text. */
  private async matchCanvas(browserTabId: string, page: WebContents) {
    const colors = await page.executeJavaScript(pageColorScript).catch(() => null);
    const canvas = toOpaqueHex(listOf(colors).at(-1));
    if (!canvas || this.views.get(browserTabId)?.page !== page) return;
    this.canvasColors.set(browserTabId, toAarrggbb(canvas));
    this.paintUnderlay(browserTabId);
  }

  private endView(browserTabId: string) {
    this.canvasColors.delete(browserTabId);
    const view = this.releaseView(browserTabId);
    if (view && !view.page.isDestroyed()) view.page.close();
  }

  private tellClient() {
    this.shellWindow.browserTabs.sendToRenderer("browser:onSidePanelsChanged", this.list);
  }
}
