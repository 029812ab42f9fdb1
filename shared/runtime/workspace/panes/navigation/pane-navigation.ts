import { t } from "@lingui/core/macro";
import { action } from "mobx";
import { selectAppDriveItem } from "../../../../sync/queries/drive.ts";
import type { Statement } from "../../../../sync/queries/sql.ts";
import type { TabConfig, TabType } from "../../../../types/tab-config.ts";
import { type LinkTarget, parseLinkTarget } from "../../../../url/deep-link.ts";
import { decideGuestNavigation, type GuestNavRequest } from "../../../../url/guest-navigation.ts";
import { isWebUrl } from "../../../../url/own-addresses.ts";
import type { AppRuntime } from "../../../app-runtime.ts";
import { failureText } from "../../../ground/api/failure-text.ts";
import { lateCode, loadLateCode } from "../../../load-late-code.ts";
import { tabConfigsEqual } from "../../tabs/config/tab-identity.ts";
import { tabCode } from "../../tabs/create-tab.ts";
import type { OpenTab, OpenTabOf } from "../../tabs/open-tab.ts";
import { type OpenOptions, type PaneId, paneForTabType } from "../open-defaults.ts";
import type { PaneStore } from "../pane-store.ts";
import { reuseTabInPane } from "./preview-tab.ts";
import { requireLeadsSomewhere, requireOwnBuild, requireSafeForSystem } from "./system-links.ts";

export interface OpenResourceRequest extends OpenOptions {
  config: TabConfig;
}

interface PageOptions {
  /** The id that the embedded browser has given the page already. */
  browserTabId?: string;
  incognito?: boolean;
  isByAgent?: boolean;
}

export interface SmartOpenOptions extends OpenOptions, PageOptions {
  useSystemBrowser?: boolean;
  /**
   * An app, a document or an extension opens it. Each may be a stranger's, and the user may be writing there: what comes of it
   * in the program takes no letters before a press.
   */
  isByPage?: boolean;
}

/** The one door through which anything opens. It picks the pane, and reuses a tab that shows the thing. */
export class PaneNavigation {
  /** The file or app that was opened last; what opens next in that pane takes its place. */
  private readonly previewTabIdByPane = new Map<PaneId, string>();

  constructor(
    private readonly runtime: AppRuntime,
    private readonly panes: PaneStore,
  ) {}

  close() {
    this.previewTabIdByPane.clear();
  }

  /** For a new conversation it answers the draft of the chat column. */
  openResource<Type extends TabType>(
    request: OpenResourceRequest & { config: { type: Type } },
  ): OpenTabOf<Type>;
  @action openResource(request: OpenResourceRequest): OpenTab {
    const { config, target, activate = true, animate, keepPreview, openerTabId } = request;
    const { panes } = this;
    const pane = panes.get(target ?? paneForTabType(config));
    const { tabs } = pane;
    const { activePaneId } = panes;
    pane.requireAccepts(config);
    let tab = this.findOpenTab(pane.id, config);
    if (tab) {
      pane.prepareExistingOpen(config, tab, activate);
      if (activate && tab !== tabs.activeTab) tabs.activate(tab);
    } else {
      tabs.activationSuspended = !activate;
      try {
        if (pane === panes.chat) tab = pane.open(config);
        else if (keepPreview) tab = tabs.openTab(config);
        else tab = reuseTabInPane(pane.id, tabs, config, this.previewTabIdByPane);
      } finally {
        tabs.activationSuspended = false;
      }
      if (openerTabId) tabs.places.placeBehindOpener(tab, openerTabId);
      if (!tabs.activeTab && tabs.tabs.includes(tab)) tabs.select(tab);
    }
    if (activate) {
      // Agents open tabs too. A password that is being typed would go on in the message box.
      if (!this.runtime.connections.asksForCredentials) panes.closeAppSurfaces();
      pane.setVisible(true, { animate });
    }
    panes.setActivePane(activate ? pane.id : activePaneId);
    return tab;
  }

  /** Shows a terminal session or a page that runs already; undefined when there is no such. */
  openBackgroundResource(resourceId: string, options: OpenOptions = {}): OpenTab | undefined {
    const { browser, computer, computerSettings } = this.runtime;
    const session = computerSettings.terminalSessions.find(({ id }) => id === resourceId);
    if (session) {
      const { computer_id: computerId } = session;
      const config: TabConfig = {
        type: "terminal",
        sessionId: resourceId,
        computerId,
        computerLabel: computerSettings.computerLabelMap.get(computerId) ?? t`Terminal`,
        cwd: session.cwd ?? undefined,
        shell: session.shell ?? undefined,
        isLocal: computerId === computer.deviceComputerId,
        openMode: "attach",
      };
      return this.openResource({ ...options, config });
    }
    const row = computerSettings.browserTabs.find(({ id }) => id === resourceId);
    const view = browser.viewTabs.get(resourceId);
    if (!row && !view) return undefined;
    const url = view?.url || row?.url || undefined;
    const title = view?.title || row?.title || undefined;
    const config: TabConfig = { type: "browser", browserTabId: resourceId, url, title };
    return this.openResource({ ...options, config: this.panes.besideOtherWindows(config) });
  }

  /**
   * Opens any link or address, and answers what it was read as. A toast tells why one does not open,
   * so a caller need not wait for the rejection.
   */
  smartOpenUrl(url: string, options: SmartOpenOptions = {}): Promise<LinkTarget> {
    const opening = this.openLink(url, options);
    opening.catch((error) => this.runtime.toast.error(failureText(error)));
    return opening;
  }

  /** A web page opens in the embedded browser where there is one, and somebody to see its tab; all else is the system's. */
  async openExternal(url: string, openIntent: OpenOptions = {}, page: PageOptions = {}) {
    const { browser, canBrowse, session } = this.runtime;
    const isPage = isWebUrl(url) || url.startsWith("chrome-extension://");
    if (canBrowse && session.canAccessApp && isPage)
      await browser.openUrl({ url, openIntent, ...page });
    else if (!this.runtime.utils.openUrl(requireSafeForSystem(url))) {
      throw new Error(t`The browser has blocked the new page. Allow pop-ups, and try again.`);
    }
  }

  /** An app that is not on this device opens as the web page that it is. */
  async resolveAndOpenApp(appId: string, url: string, options: OpenOptions = {}): Promise<void> {
    const [app] = await this.runtime.db.getAll(...(selectAppDriveItem(appId) as Statement));
    if (!app) return this.openExternal(url, options);
    const [appName, spaceId] = [String(app.app_name ?? ""), String(app.space_id)];
    this.openResource({ ...options, config: { type: "app", appId, appName, spaceId } });
  }

  openAppPicker(options: OpenOptions = {}) {
    tabCode().showAppPicker(this.runtime, options);
  }

  findOpenTab(paneId: PaneId, config: TabConfig): OpenTab | undefined {
    return this.panes.get(paneId).tabs.tabs.find((tab) => tabConfigsEqual(tab.config, config));
  }

  sourcePaneIdForThread(threadId: string): PaneId | undefined {
    return this.panes.all.find((pane) => pane.tabs.getThreadTab(threadId))?.id;
  }

  requireSourcePaneIdForTab(tabId: string): PaneId {
    const pane = this.panes.getPaneForTabId(tabId);
    if (!pane) throw new Error(`Tab ${tabId} is not open`);
    return pane.id;
  }

  /** Where a view may not go itself, the address opens in the view's pane. */
  shouldStartWebViewNavigation(request: GuestNavRequest & { sourceTabId?: string }): boolean {
    const { url = "", sourceTabId } = request;
    if (decideGuestNavigation(request) === "allow") return true;
    const paneId = sourceTabId ? this.requireSourcePaneIdForTab(sourceTabId) : undefined;
    void this.smartOpenUrl(url, { target: paneId ?? this.panes.activePaneId });
    return false;
  }

  handleTabRemoved(tabId: string) {
    for (const [paneId, id] of this.previewTabIdByPane) {
      if (id === tabId) this.previewTabIdByPane.delete(paneId);
    }
  }

  /** Waits for nothing before a web address opens: a browser allows a new page only just after a click. */
  private async openLink(url: string, options: SmartOpenOptions): Promise<LinkTarget> {
    const { runtime } = this;
    const { useSystemBrowser, isByPage, browserTabId, incognito, isByAgent, ...request } = options;
    const target = parseLinkTarget(url);
    if (target.type === "external") requireLeadsSomewhere(target.url);
    if (useSystemBrowser) {
      const address = target.type === "external" ? target.url : url;
      runtime.utils.openSystemBrowser(requireSafeForSystem(address));
      return target;
    }
    requireOwnBuild(url, runtime.env);
    if (target.type === "external") {
      await this.openExternal(target.url, request, { browserTabId, incognito, isByAgent });
    } else if (target.type === "app-preview") {
      await this.resolveAndOpenApp(target.appId, target.url, request);
    } else {
      if (isByPage) this.panes.chat.awaitPress();
      const code = lateCode() ?? (await loadLateCode());
      if (target.type === "drive-file") await code.openDriveFile(this, runtime, target, request);
      else await code.resolveOpenRoute(this, runtime, target.route, request);
    }
    return target;
  }
}
