import type { TabConfig } from "./tab-config.ts";

/** Tabs that the shell hands to a window. */
export interface TabAttachPayload {
  tabs: { config: TabConfig; tovaneTabId?: string; browserTabId?: string }[];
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
  detachDrag(): DragResult;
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
