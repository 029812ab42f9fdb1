/** What the strip of tabs and the card under a chip say to each other. */

export interface TabHoverCardItem {
  title: string;
  subtitle?: string;
  /** How much memory a page takes. */
  meta?: string;
  snapshotUri?: string;
  tabId?: string;
  pinId?: string;
  isPinned: boolean;
  canPin?: boolean;
  canClose?: boolean;
}

export interface TabHoverCardProps extends TabHoverCardItem {
  /** The middle of the chip, in the window. */
  targetCenterX: number;
  windowWidth: number;
  hasActions: boolean;
}

export type TabHoverCardRun = {
  kind: "run";
  action: "toggle-pin" | "close";
  tabId?: string;
  pinId?: string;
};

export type TabHoverCardEvent = TabHoverCardRun | { kind: "hover" | "leave" };

export type TabHoverCardAction = { type: "tab-hover-card" } & TabHoverCardEvent;
