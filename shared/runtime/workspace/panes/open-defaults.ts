export type PaneId = "chat" | "work";

export interface OpenOptions {
  /** By default the pane of the tab's type. */
  target?: PaneId;
  /** False opens in the background. */
  activate?: boolean;
  /** Whether a pane that has to show does so with an animation. */
  animate?: boolean;
  /** Leaves the file or app in its place that was opened last. */
  keepPreview?: boolean;
  /** The tab with the link that is opened. A new tab stands beside it. */
  openerTabId?: string;
}

/** The pane in which a tab opens when nobody names one. */
export function paneForTabType({ type }: { type: string }): PaneId {
  return type === "thread" || type === "new" ? "chat" : "work";
}

/** Where a page's request for a new tab opens it, and whether it is shown at once. */
export function openIntent(target: PaneId = "work", activate = true) {
  return { target, activate };
}
