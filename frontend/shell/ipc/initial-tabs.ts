/*
 * Keeps, for each window id, a queue of tabs that its page has yet to take over. Reading the queue
 * removes nothing; an entry leaves it only when its own id is acknowledged, so a page may ask
 * again.
 */
import { randomUUID } from "node:crypto";
import type { TabConfig } from "#shared/types/tab-config.ts";
import type { TabAttachPayload } from "#shared/types/tab-drag.ts";

export interface InitialTab {
  config?: TabConfig;
  sourceSpaceId?: string | null;
  targetPaneId?: string;
}

/** The tabs that windows were opened for. Each is offered until its page has it, also after a reload. */
export class InitialTabs {
  private readonly byWindow = new Map<string, TabAttachPayload[]>();

  queueInitialTabForWindow(windowId: string, { config, sourceSpaceId, targetPaneId }: InitialTab) {
    // Without a window, a config and a source space nothing is queued, and the caller isn't told.
    if (!windowId || !config || !sourceSpaceId) return;
    const payload = {
      tabs: [{ config }],
      pendingAttachId: randomUUID(),
      targetPaneId: targetPaneId || "work",
      sourceSpaceId,
    };
    this.byWindow.set(windowId, [...this.initialAttachedForWindow(windowId), payload]);
  }

  initialAttachedForWindow(windowId: string): TabAttachPayload[] {
    return this.byWindow.get(windowId) ?? [];
  }

  ackInitialAttached(windowId: string, pendingAttachId: string | undefined) {
    const queued = this.initialAttachedForWindow(windowId);
    // An undefined id matches no entry, so the queue stays as it was. The window's key goes with
    // its last entry.
    const left = queued.filter((payload) => payload.pendingAttachId !== pendingAttachId);
    if (left.length > 0) this.byWindow.set(windowId, left);
    else this.byWindow.delete(windowId);
  }
}
