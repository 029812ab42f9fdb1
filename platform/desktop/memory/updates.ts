import type { UpdateFeed } from "../contract.ts";
import { NotedEmitter } from "./noted.ts";

/** There is never an update; a test fires the events of one. */
export class MemoryUpdates extends NotedEmitter<Record<string, unknown[]>> implements UpdateFeed {
  autoDownload = true;
  autoInstallOnQuit = true;
  channel: string | null = null;

  async check(): Promise<unknown> {
    return null;
  }

  quitAndInstall() {}
}
