import type { TabConfig } from "./tab-config.ts";

/** Of the window that a start opens when it knows of no other. A page stores its tabs by its window's id. */
export const firstWindowId = "first";

export interface PaneSnapshot {
  activePaneId: "chat" | "work";
  chat: { threadId: string | null };
  work: { visible: boolean; activeTabId: string | null; tabIds: string[]; tabs: TabConfig[] };
}

/** What the shell knows of a window that can be opened again. All else lies in the storage of the pages, under its id. */
export interface WindowSnapshot {
  windowId: string;
  capturedAt: number;
  /** Whose tabs these are, and in which space. */
  userId: string | null;
  spaceId: string | null;
  paneState: PaneSnapshot;
  /** In none of their spaces it has a tab or a pin. Older pages did not tell. */
  isEmpty?: boolean;
}

/** Whether anybody would want the closed window back. */
export function isWorthReopening({ isEmpty, paneState }: WindowSnapshot): boolean {
  return !(isEmpty ?? !paneState?.work?.tabs.some((tab) => tab && tab.type !== "new"));
}

export interface ClosedWindowEntry {
  kind: "window";
  sessionId: string;
  closedAt: number;
  windowSnapshot: WindowSnapshot;
}

export interface NewWindowRequest {
  userId: string;
  initialTab: { config: TabConfig; sourceSpaceId: string; targetPaneId: "work" };
}

/** A file that a page of the window saves; a quick one is never "running". */
export interface DownloadReport {
  fileName: string;
  state: "running" | "saved" | "failed";
}

/** A closed window of this user that opens again while another user has it: its tabs lie under the id that it had. */
export interface TabsFrom {
  windowId: string;
  userId: string;
}

/** The calls of the family `window` that concern more than the window's own frame. */
export interface WindowsBridge {
  initialSpaceId?: string | null;
  tabsFrom?: TabsFrom | null;
  /** Answers the id of the new window. */
  create(request: NewWindowRequest): Promise<string | null>;
  notifySnapshot(snapshot: WindowSnapshot): void | Promise<void>;
  /** Of all users, newest first. */
  getRecentlyClosed(): Promise<ClosedWindowEntry[]>;
  /** For a user who logs out. */
  forgetClosed(userId: string): Promise<void>;
  restoreClosed(sessionId?: string): Promise<ClosedWindowEntry | null>;
  onClosed(listener: (entry: ClosedWindowEntry) => void): () => void;
  onClosedConsumed(listener: (consumed: { sessionId: string }) => void): () => void;
  setTitle(title: string): Promise<void>;
  setCurrentSpace(spaceId: string | null): void | Promise<void>;
}
