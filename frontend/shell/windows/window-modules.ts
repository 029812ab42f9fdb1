import type { View } from "#platform/desktop/contract.ts";
import type { ShellWindow } from "./shell-window.ts";

/** A part of a window that lives as long as the window does. */
export interface ShellWindowModule {
  init(shellWindow: ShellWindow): void;
  close(): void;
}

// What follows holds the places of modules that are still to come, with the members that others call.

/** Browser tabs, app previews and the side panel. */
export class EmptyViewModule implements ShellWindowModule {
  /** By the id of their tab. */
  readonly views = new Map<string, View>();

  init(_shellWindow: ShellWindow) {}
  close() {}
  suspendForShellReload(_reason: string) {}
  setActiveViewSuspended(
    _source: string,
    _suspended: boolean,
    _details?: { muteAudio?: boolean },
  ) {}
  paintAppFrameUnderlay() {}
}

/** Knows no tab, since there is no browser engine. */
export class EmptyBrowserTabs extends EmptyViewModule {
  async getTabStatus(_tabId: string): Promise<{ url: string; title: string } | null> {
    return null;
  }

  lastLooksOf(_tabId: string): { favicon?: string; themeColor?: string; topEdgeUniform?: boolean } {
    return {};
  }

  isMutedByUser(_tabId: string): boolean {
    return false;
  }

  async moveEngineTab(_tabId: string, _target: ShellWindow, _spaceId: string) {}
  async destroyTab(_tabId: string) {}
  pollMemory() {}
}
