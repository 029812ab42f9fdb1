import { randomUUID } from "node:crypto";
import type { EngineTabIdentity } from "#shared/types/browser-engine.ts";
import type { ShellWindow } from "../windows/shell-window.ts";

/** Who a tab is and which window has it, from before its page is made until that is gone for good. */
export interface TabPlacement extends Omit<EngineTabIdentity, "operationId"> {
  shellWindow: ShellWindow;
  /** For which it was opened, whatever its window shows by now. */
  spaceId: string;
  partition: string;
  looks: TabLooks;
  isMediaPlaying: boolean;
  isMutedByUser: boolean;
}

/** What the page has last shown of itself. */
export interface TabLooks {
  host?: string;
  favicon?: string | null;
  themeColor?: string;
  topEdgeUniform?: boolean;
  /** Unknown until a document has drawn something. */
  isCanvasDark?: boolean;
  /** Another document is on its way, or a file to be saved. */
  isGoing?: boolean;
}

export class TabPlacements {
  private readonly placements = new Map<string, TabPlacement>();

  add(placement: TabPlacement) {
    this.placements.set(placement.browserTabId, placement);
  }

  remove(browserTabId: string) {
    this.placements.delete(browserTabId);
  }

  find(browserTabId: string): TabPlacement | undefined {
    return this.placements.get(browserTabId);
  }

  placementFor(browserTabId: string): TabPlacement {
    const placement = this.placements.get(browserTabId);
    if (!placement) throw new Error(`No placement registered for browser tab ${browserTabId}`);
    return placement;
  }

  in(shellWindow: ShellWindow): TabPlacement[] {
    return this.all().filter((placement) => placement.shellWindow === shellWindow);
  }

  isProfileInUse(profileId: string): boolean {
    return this.all().some((placement) => placement.profileId === profileId);
  }

  all(): TabPlacement[] {
    return [...this.placements.values()];
  }
}

/** By its name, nothing of such a profile outlives its tabs. */
export function isIncognito({ partition }: Pick<TabPlacement, "partition">): boolean {
  return partition.startsWith("incognito-");
}

/** For one operation that the shell itself asks of the engine. */
export function contextOf(placement: TabPlacement): EngineTabIdentity {
  const { browserTabId, sessionId, profileId, navigationGeneration } = placement;
  return { browserTabId, sessionId, profileId, navigationGeneration, operationId: randomUUID() };
}
