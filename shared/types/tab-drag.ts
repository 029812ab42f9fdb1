import type { TabConfig } from "./tab-config.ts";

/**
 * What a tab takes along to another window beside its configuration, such as a half-typed text. The shell hands it on
 * as it is, and nothing stores it.
 */
export type TabLuggage = Record<string, unknown>;

export interface AttachedTab {
  config: TabConfig;
  /** Of the tab in the window that it comes from. */
  tovaneTabId?: string;
  browserTabId?: string;
  favicon?: string;
  themeColor?: string;
  topEdgeUniform?: boolean;
  luggage?: TabLuggage;
}

/** Tabs that the shell hands to a window, in the order of their strip. */
export interface TabAttachPayload {
  tabs: AttachedTab[];
  /** Null for tabs that return to where they came from. */
  targetPaneId: string | null;
  sourceSpaceId: string;
  /** They come from another account. Their web pages are opened anew from the address. */
  crossUser?: boolean;
  /** For tabs that return: where each stood in its strip. */
  restoreInsertIndices?: number[];
  /**
   * Until the page acknowledges it, every `flushPendingAttached` answers the tabs once more. So a page that has them
   * already leaves them where they are.
   */
  pendingAttachId?: string;
}

export interface DraggedTab {
  tovaneTabId: string;
  tabType: string;
  tabConfig: TabConfig;
  browserTabId?: string;
  sourceTabIndex?: number;
  /**
   * In pixels of the page: what the tab looks like there follows the pointer. Missing for one that is out of sight.
   */
  slotRect?: { x: number; y: number; width: number; height: number };
  previewTitle?: string;
}

export interface TabDragStart {
  /** In the order of their strip. */
  tabs: DraggedTab[];
  sourceSpaceId: string;
  /** Of a tab that has no place. */
  compactWidth: number;
  compactHeight: number;
}

/** Sent some sixty times a second while the pointer is at the window's tab bar. */
export interface TabDragHover {
  /** As the page has named it last by `setDragTarget`. */
  paneId: string;
  tabTitle: string;
  tabFavicon?: string | null;
  /** From the top left corner of the page. */
  relX: number;
  relY: number;
}

type DragResult<More = unknown> = Promise<({ ok: true } & More) | { ok: false; error: string }>;

/**
 * The family `tabs`: tabs on their way from one window to another. The shell may see the release before the page does; then
 * `endDrag` answers that there is no drag, and `onTearOffEnded` has come.
 */
export interface TabsBridge {
  /** Until it answers, the tabs have to stay where they are in the page: the shell takes their picture. */
  startDrag(options: TabDragStart): DragResult;
  /** With the luggage of the dragged tabs, by their `tovaneTabId`. */
  detachDrag(options?: { luggage: Record<string, TabLuggage> }): DragResult;
  /** Where the pointer is, which the system tells nobody but the page in some sessions. */
  moveDrag(point: { screenX: number; screenY: number }): void;
  endDrag(options?: {
    screenX?: number;
    screenY?: number;
  }): DragResult<{ merged: boolean; targetWindowId?: string }>;
  /** From the page that the pointer is over. */
  setDragTarget(options: { paneId: string }): DragResult;
  flushPendingAttached(): Promise<TabAttachPayload[]>;
  ackPendingAttached(options: { pendingAttachId: string }): Promise<void>;
  cancelDrag(): Promise<void>;
  onDragHover(listener: (hover: TabDragHover) => void): () => void;
  onDragLeave(listener: () => void): () => void;
  onGenericDetached(
    listener: (detached: {
      tearOff: boolean;
      tabs: Pick<DraggedTab, "tovaneTabId" | "browserTabId">[];
    }) => void,
  ): () => void;
  onGenericAttached(listener: (payload: TabAttachPayload) => void): () => void;
  onTearOffEnded(listener: () => void): () => void;
}
