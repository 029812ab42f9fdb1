import { t } from "@lingui/core/macro";
import { deterministicUuid } from "../../../sync/deterministic-uuid.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import type {
  BrowserTabRow,
  TerminalSessionRow,
} from "../../computers/list/computer-settings-store.ts";
import { type TabIcon, tabIconForConfig } from "../../ground/icons/tab-icon.ts";
import type { OpenTab } from "../tabs/open-tab.ts";

/** A shell or a web page, which may run without a tab. */
export interface BackgroundResource {
  resourceId: string;
  kind: "terminal" | "browser";
  title: string;
  subtitle: string;
  icon: TabIcon;
  url: string | null;
  favicon: string | null;
  computerId: string;
  computerLabel: string;
  /** A tab of this window shows it. */
  isViewed: boolean;
  isLocalComputer: boolean;
  isCurrentWindow: boolean;
}

export type PaneBackgroundResource = Pick<
  BackgroundResource,
  "resourceId" | "kind" | "title" | "subtitle" | "icon" | "url" | "favicon"
>;

/** All that runs on the computers of the open space. A page has its row half a second after it has opened. */
export function listBackgroundResources(runtime: AppRuntime): BackgroundResource[] {
  const { browser, computerSettings } = runtime;
  const viewed = new Set(viewedIds(runtime));
  const pages = computerSettings.browserTabs.filter(({ id }) => !browser.closedTabIds.has(id));
  return [
    ...computerSettings.terminalSessions.map((row) => terminalResource(runtime, row, viewed)),
    ...pages.map((row) => pageResource(runtime, row, viewed)),
  ];
}

/** The resources that this window can show again, or end. */
export function paneBackgroundResources(
  resources: readonly BackgroundResource[],
): PaneBackgroundResource[] {
  return resources
    .filter(
      ({ isCurrentWindow, isLocalComputer, isViewed }) =>
        !isViewed && isLocalComputer && isCurrentWindow,
    )
    .map(({ resourceId, kind, title, icon, url, favicon }) => {
      const subtitle = kind === "terminal" ? t`Terminal` : (url ?? "");
      return { resourceId, kind, title, subtitle, icon, url, favicon };
    });
}

/** Of the shells and pages that have a tab in this window, in whichever space, or one in the user's hand. */
export function viewedIds({ panes, terminal }: AppRuntime): string[] {
  const { activeTerminal } = terminal;
  const shown = panes.tabStores.flatMap(({ awayTabs, tabs }) =>
    sessionIdsOf([...tabs, ...awayTabs]),
  );
  const all = [...shown, ...panes.held.sessionIdsOutOfView];
  return activeTerminal ? [...all, activeTerminal.sessionId] : all;
}

export function sessionIdsOf(tabs: readonly OpenTab[]): string[] {
  return tabs.flatMap((tab) => {
    if (tab.type === "terminal") return tab.sessionId;
    return tab.type === "browser" ? tab.browserTabId : [];
  });
}

function terminalResource(
  runtime: AppRuntime,
  { id, computer_id: computerId, cwd, shell }: TerminalSessionRow,
  viewed: ReadonlySet<string>,
): BackgroundResource {
  const computerLabel = runtime.computerSettings.computerLabelMap.get(computerId) || t`Terminal`;
  const shellName = shell || "bash";
  const isLocalComputer = isLocal(runtime, computerId);
  const details = [shellName, cwd?.trim(), !isLocalComputer && computerLabel];
  return {
    resourceId: id,
    kind: "terminal",
    title: `${computerLabel} · ${shellName}`,
    subtitle: details.filter(Boolean).join(" · "),
    icon: { kind: "static", icon: "terminal" },
    url: null,
    favicon: null,
    computerId,
    computerLabel,
    isViewed: viewed.has(id),
    isLocalComputer,
    isCurrentWindow: true,
  };
}

function pageResource(
  runtime: AppRuntime,
  row: BrowserTabRow,
  viewed: ReadonlySet<string>,
): BackgroundResource {
  const { browser, computerSettings, windowId } = runtime;
  const { id, computer_id: computerId, session_id: sessionId, window_id: ownWindowId } = row;
  const page = browser.viewTabs.get(id);
  const url = page?.url || row.url || null;
  const favicon = page?.favicon || row.favicon_url || null;
  const computerLabel = computerSettings.computerLabelMap.get(computerId) || t`Browser`;
  const isLocalComputer = isLocal(runtime, computerId);
  const details = [url, !isLocalComputer && computerLabel].filter(Boolean);
  return {
    resourceId: id,
    kind: "browser",
    title: page?.title || row.title || url || "",
    subtitle: details.join(" · ") || t`Browser tab`,
    icon: tabIconForConfig({
      type: "browser",
      url: url ?? favicon ?? undefined,
      favicon: favicon ?? undefined,
    }),
    url,
    favicon,
    computerId,
    computerLabel,
    isViewed: viewed.has(id),
    isLocalComputer,
    isCurrentWindow: !windowId || ownWindowId === deterministicUuid(sessionId, windowId),
  };
}

/** A device that has not joined the space yet counts all computers as its own. */
function isLocal({ computer }: AppRuntime, computerId: string): boolean {
  return !computer.deviceComputerId || computerId === computer.deviceComputerId;
}
