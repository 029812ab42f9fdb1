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
  luggage?: TabLuggage;
}

/** Tabs that the shell hands to a window. */
export interface TabAttachPayload {
  tabs: AttachedTab[];
  /** Null for tabs that return to where they came from. */
  targetPaneId: string | null;
  sourceSpaceId: string;
  crossUser?: boolean;
  restoreInsertIndices?: number[];
  /** Of the tab that a window was opened for: the shell offers it until the page acknowledges it. */
  pendingAttachId?: string;
}

export interface DraggedTab {
  tovaneTabId: string;
  tabType: string;
  tabConfig: TabConfig;
  browserTabId?: string;
  sourceTabIndex?: number;
  /** In pixels of the page: what the tab looks like there follows the pointer. */
  slotRect?: { x: number; y: number; width: number; height: number };
  previewTitle?: string;
}

export interface TabDragHover {
  paneId: string;
  tabTitle: string;
  tabFavicon?: string | null;
  relX: number;
  relY: number;
}

type DragResult<More = unknown> = Promise<({ ok: true } & More) | { ok: false; error: string }>;

/** The family `tabs`: tabs on their way from one window to another. */
export interface TabsBridge {
  startDrag(options: {
    tabs: DraggedTab[];
    sourceSpaceId: string;
    compactWidth: number;
    compactHeight: number;
  }): DragResult;
  /** With the luggage of the dragged tabs, by their `tovaneTabId`. */
  detachDrag(options?: { luggage: Record<string, TabLuggage> }): DragResult;
  /** Where the pointer is, which the system tells nobody but the page in some sessions. */
  moveDrag(point: { screenX: number; screenY: number }): void;
  endDrag(options?: {
    screenX?: number;
    screenY?: number;
  }): DragResult<{ merged: boolean; targetWindowId?: string }>;
  setDragTarget(options: { paneId: string; spaceId: string }): DragResult;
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
