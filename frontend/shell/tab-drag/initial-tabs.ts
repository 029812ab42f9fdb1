import { randomUUID } from "node:crypto";
import type { TabConfig } from "#shared/types/tab-config.ts";
import type { TabAttachPayload, TabLuggage } from "#shared/types/tab-drag.ts";
import type { ShellWindow } from "../windows/shell-window.ts";

export interface InitialTab {
  config?: TabConfig;
  sourceSpaceId?: string | null;
  targetPaneId?: string;
  luggage?: TabLuggage;
}

/** The tabs that windows are to take. Each is offered until the window's page has it, also after a reload. */
export class InitialTabs {
  private readonly byWindow = new Map<string, TabAttachPayload[]>();
  /** The windows whose pages have asked for their tabs, and hear of others that come. */
  private readonly listening = new WeakSet<ShellWindow>();

  queueInitialTabForWindow(windowId: string, tab: InitialTab) {
    const { config, luggage, sourceSpaceId, targetPaneId } = tab;
    if (!windowId || !config || !sourceSpaceId) return;
    this.queue(windowId, {
      tabs: [{ config, ...(luggage && { luggage }) }],
      targetPaneId: targetPaneId || "work",
      sourceSpaceId,
    });
  }

  /** Also to a window that is only just opening, or loads its page anew. */
  handOver(shellWindow: ShellWindow, tabs: TabAttachPayload) {
    const payload = this.queue(shellWindow.id, tabs);
    if (this.listening.has(shellWindow))
      shellWindow.window.page.send("tab:genericAttached", payload);
  }

  isHeardBy(shellWindow: ShellWindow): boolean {
    return this.listening.has(shellWindow);
  }

  flush(shellWindow: ShellWindow): TabAttachPayload[] {
    this.listening.add(shellWindow);
    return this.initialAttachedForWindow(shellWindow.id);
  }

  /** The page of a window goes, and the next one asks for itself. */
  noteReload(shellWindow: ShellWindow) {
    this.listening.delete(shellWindow);
  }

  initialAttachedForWindow(windowId: string): TabAttachPayload[] {
    return this.byWindow.get(windowId) ?? [];
  }

  /** For the next start: without private tabs, and without what was typed in the others. */
  storableFor(windowId: string): TabAttachPayload[] {
    return this.initialAttachedForWindow(windowId).flatMap((payload) => {
      const tabs = payload.tabs.flatMap(({ luggage: _, ...tab }) =>
        "incognito" in tab.config && tab.config.incognito ? [] : [tab],
      );
      return tabs.length > 0 ? [{ ...payload, tabs }] : [];
    });
  }

  ackInitialAttached(windowId: string, pendingAttachId: string | undefined) {
    const queued = this.initialAttachedForWindow(windowId);
    const left = queued.filter((payload) => payload.pendingAttachId !== pendingAttachId);
    if (left.length > 0) this.byWindow.set(windowId, left);
    else this.byWindow.delete(windowId);
  }

  /** What the page of a window has not taken, and never will. */
  takeBack(windowId: string): TabAttachPayload[] {
    const left = this.initialAttachedForWindow(windowId);
    this.byWindow.delete(windowId);
    return left;
  }

  private queue(windowId: string, tabs: TabAttachPayload): TabAttachPayload {
    const payload = { ...tabs, pendingAttachId: randomUUID() };
    this.byWindow.set(windowId, [...this.initialAttachedForWindow(windowId), payload]);
    return payload;
  }
}

export function idOfPage(config: TabConfig): string | undefined {
  return config.type === "browser" ? config.browserTabId : undefined;
}
