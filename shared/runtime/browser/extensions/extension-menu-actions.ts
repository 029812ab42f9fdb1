/*
 * Carries out what is chosen in the menu of an extension's button. The bridge reports a choice
 * with the ids of the extension and the tab; start looks up the extension, act picks the method
 * for the type of action, and failures end as a toast. Resetting data and removing an extension
 * ask the user first.
 */
import { t } from "@lingui/core/macro";
import type {
  ExtensionActionMenuAction,
  ExtensionsBridge,
} from "../../../types/extension-bridge.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { failureText } from "../../ground/api/failure-text.ts";
import type { Disposer } from "../../ground/stores/disposers.ts";
import type { BrowserExtensionsLayer, ExtensionAction } from "./browser-extensions-layer.ts";

/**
 * Just the calls that are used here, so that a small object can stand in for the whole bridge.
 */
type Bridge = Pick<
  ExtensionsBridge,
  "onExtensionActionMenuAction" | "resetExtensionData" | "uninstallExtension"
>;

/** Does what the user chooses in the menu of an extension's button. */
export class ExtensionMenuActions {
  constructor(
    private readonly runtime: AppRuntime,
    private readonly browser: BrowserExtensionsLayer,
    private readonly bridge: Bridge,
  ) {}

  start(): Disposer {
    return this.bridge.onExtensionActionMenuAction(
      ({ browserExtensionId, browserTabId, action }) => {
        // Looked up at each choice, since the list changes over time. If the extension has left it
        // while the menu was open, the choice is dropped.
        const extension = this.browser.extensionActions.find(
          (one) => one.browserExtensionId === browserExtensionId,
        );
        if (!extension) return;
        // Failures arrive here only because each branch of act returns its promise. A new branch
        // has to do so too, or its errors get no toast.
        this.act(extension, browserTabId, action).catch((error) =>
          this.runtime.toast.error(failureText(error)),
        );
      },
    );
  }

  /**
   * The tab matters to resetData alone, which passes it on to the shell.
   */
  private async act(extension: ExtensionAction, tabId: string, action: ExtensionActionMenuAction) {
    const { browserExtensionId } = extension;
    switch (action.type) {
      case "openUrl":
        return this.open(action.url);
      case "manage":
        return this.openExtensionManager(extension);
      case "unpin":
        return this.browser.setExtensionPinned(browserExtensionId, false);
      case "resetData":
        return this.resetExtensionData(extension, tabId);
      case "remove":
        return this.uninstallExtension(extension);
    }
  }

  private async openExtensionManager({ extensionId, optionsPath, homepageUrl }: ExtensionAction) {
    // The path may begin with a slash or not: “/options.html” and “options.html” lead to the same
    // page. Without an options page the homepage opens, and without either nothing does.
    const url = optionsPath
      ? `chrome-extension://${extensionId}/${optionsPath.replace(/^\//, "")}`
      : homepageUrl;
    if (url) await this.open(url);
  }

  private async resetExtensionData(
    { browserExtensionId, title }: ExtensionAction,
    browserTabId: string,
  ) {
    const isAgreed = await this.runtime.confirm({
      title: t`Reset the data of “${title}”?`,
      description: t`Its settings and all that it has stored on this device are deleted.`,
      confirmLabel: t`Reset data`,
      danger: true,
    });
    if (isAgreed) await this.bridge.resetExtensionData({ browserTabId, browserExtensionId });
  }

  /** Nobody shall keep one because its data can't be removed. */
  private async uninstallExtension(extension: ExtensionAction) {
    const { browserExtensionId, extensionId, title } = extension;
    const isAgreed = await this.runtime.confirm({
      title: t`Remove “${title}”?`,
      description: t`It leaves this space on all of your devices, and its settings are deleted.`,
      confirmLabel: t`Remove`,
      danger: true,
    });
    if (!isAgreed) return;
    // Closes the tabs that show the extension's own pages before the shell uninstalls it. The
    // slash after the id makes the whole id count, not just its beginning. The closing isn't
    // waited for.
    for (const [browserTabId, { url }] of this.browser.viewTabs) {
      const isOwn = url.startsWith(`chrome-extension://${extensionId}/`);
      if (isOwn) void this.browser.closeBrowserTab(browserTabId);
    }
    // Waits for the shell, but swallows its failure, so that the rows below are deleted in either
    // case.
    await this.bridge.uninstallExtension({ browserExtensionId }).catch(() => {});
    const { db } = this.runtime;
    // First that, since without them it would be wanted with other settings.
    await db.delete("browser_extensions", "id = ?", [browserExtensionId]);
    // Preferences name the extension by the id of its row, hence the other column. If the first
    // delete fails this one isn't reached, and an extension that stays keeps its settings.
    await db.delete("browser_extension_preferences", "browser_extension_id = ?", [
      browserExtensionId,
    ]);
  }

  private async open(url: string) {
    await this.runtime.panes.navigation.smartOpenUrl(url);
  }
}
