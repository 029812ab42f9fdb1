import type { UpdateCheck, UpdateEvents, UpdateFeed } from "../contract.ts";
import { NotedEmitter } from "./noted.ts";

/** There is never an update; a test fires the events of one. */
export class MemoryUpdates extends NotedEmitter<UpdateEvents> implements UpdateFeed {
  autoDownload = true;
  autoInstallOnQuit = true;
  channel = "latest";

  async check(): Promise<UpdateCheck> {
    return {};
  }

  quitAndInstall() {}
}
