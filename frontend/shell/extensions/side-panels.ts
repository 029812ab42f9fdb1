import type { InstalledExtension } from "#platform/browser-engine/contract.ts";
import { recordOf, textOf } from "#shared/json.ts";
import { browserTabIdForChromeTabId } from "#shared/types/chrome-tab-id.ts";
import type { TabPlacement } from "../browser/tab-placements.ts";
import type { Shell } from "../shell.ts";
import type { SidePanel } from "./browser-side-panel.ts";

type Fields = Record<string, unknown>;

/** Which of its pages each extension shows beside those of tabs. Windows have the views (`BrowserSidePanelManager`). */
export class SidePanels {
  /** By the id under which the extension runs, and that of the tab if they are for one alone. */
  private readonly options = new Map<string, Fields>();

  constructor(private readonly shell: Shell) {}

  /** For a call of `chrome.sidePanel`. */
  answer(type: string, payload: unknown, partition: string, extension: InstalledExtension) {
    const fields = recordOf(payload);
    const browserTabId = browserTabIdForChromeTabId(Number(fields.tabId));
    switch (type) {
      case "sidePanel.setOptions":
        this.options.set(keyOf(extension, browserTabId), { ...fields });
        return this.refresh(partition);
      case "sidePanel.getOptions":
        return { ...this.optionsOf(extension, browserTabId) };
      case "sidePanel.open":
        return this.open(this.targetOf(partition, browserTabId), extension);
      case "sidePanel.close":
        return this.close(this.targetOf(partition, browserTabId), extension);
    }
    throw new Error(`chrome.${type} is not available`);
  }

  isThereFor(extension: InstalledExtension, browserTabId: string): boolean {
    return this.pathFor(extension, browserTabId) !== null;
  }

  /** Throws when the extension has nothing to show there. */
  open(placement: TabPlacement, extension: InstalledExtension) {
    const path = this.pathFor(extension, placement.browserTabId);
    if (path === null) throw new Error(`${extension.name} has no side panel for this tab`);
    placement.shellWindow.browserSidePanel.open({ placement, extension, path });
  }

  /** What an extension has set goes with its data, and its pages would write that again. */
  forget(extensionId: string) {
    for (const { placement, extension } of this.panels) {
      if (extension.extensionId !== extensionId) continue;
      placement.shellWindow.browserSidePanel.closePanel(placement.browserTabId);
    }
    for (const key of this.options.keys()) {
      if (key.startsWith(extensionId)) this.options.delete(key);
    }
  }

  /** For when extensions of a partition have set other pages, run anew or run no longer. */
  refresh(partition: string) {
    const running = this.shell.browser.engine.extensions.listPartition(partition);
    const panels = this.panels.filter(({ placement }) => placement.partition === partition);
    for (const { placement, extension: last } of panels) {
      const { browserSidePanel } = placement.shellWindow;
      const extension = running.find(
        ({ browserExtensionId }) => browserExtensionId === last.browserExtensionId,
      );
      const path = extension && this.pathFor(extension, placement.browserTabId);
      if (path) browserSidePanel.open({ placement, extension, path });
      else browserSidePanel.closePanel(placement.browserTabId);
    }
  }

  private get panels(): SidePanel[] {
    return this.shell.registry.getAll().flatMap(({ browserSidePanel }) => browserSidePanel.panels);
  }

  private close({ browserTabId, shellWindow }: TabPlacement, { extensionId }: InstalledExtension) {
    const panel = shellWindow.browserSidePanel.panelOf(browserTabId);
    if (panel?.extension.extensionId === extensionId)
      shellWindow.browserSidePanel.closePanel(browserTabId);
  }

  /** Without a tab of its own choice, the extension means the active one. */
  private targetOf(partition: string, browserTabId: string | undefined): TabPlacement {
    const { browser, extensions } = this.shell;
    const active = extensions.windowOf(partition)?.browserTabs.activeTabIdIn(partition);
    const found = browser.placements.find(browserTabId ?? active ?? "");
    if (found?.partition !== partition) throw new Error("No tab is open for the side panel");
    return found;
  }

  private optionsOf(extension: InstalledExtension, browserTabId?: string): Fields {
    const own = textOf(recordOf(extension.manifest.side_panel).default_path);
    return (
      this.options.get(keyOf(extension, browserTabId)) ??
      this.options.get(keyOf(extension)) ?? { ...(own && { path: own }), enabled: true }
    );
  }

  private pathFor(extension: InstalledExtension, browserTabId: string): string | null {
    const { path, enabled } = this.optionsOf(extension, browserTabId);
    const own = recordOf(extension.manifest.side_panel).default_path;
    return enabled === false ? null : (textOf(path) ?? textOf(own) ?? null);
  }
}

const keyOf = ({ extensionId }: InstalledExtension, browserTabId = "") =>
  `${extensionId} ${browserTabId}`;
