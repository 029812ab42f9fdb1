import type { UpdateFeed } from "../contract.ts";
import { Listeners } from "../listeners.ts";

/** There is no service for updates on these machines: settings are kept, and nothing is found. */
export class ChromiumUpdates implements UpdateFeed {
  autoDownload = true;
  autoInstallOnQuit = true;
  channel: string | null = null;
  private readonly listeners = new Listeners<Record<string, unknown[]>>();

  async check(): Promise<unknown> {
    return null;
  }

  quitAndInstall() {}

  on(event: string, listener: (...values: unknown[]) => void) {
    return this.listeners.add(event, listener);
  }
}
