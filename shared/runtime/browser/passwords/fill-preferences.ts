import { action, computed, observableRef } from "mobx";
import type { AppRuntime } from "../../app-runtime.ts";
import { actorSpacePrefix } from "../../ground/storage/actor-space-prefix.ts";
import { readJson } from "../../ground/storage/read-json.ts";

interface Kept {
  isOff?: boolean;
  /** Origins whose passwords the user does not want to keep. */
  neverSave?: string[];
}

/** Of the user in the open space, on this device and until the log-out. */
export class FillPreferences {
  /** Read anew when another window has changed something. */
  @observableRef private accessor changed = {};
  private readonly onStorage = ({ key }: StorageEvent) => key === this.key && this.noteChange();

  constructor(private readonly runtime: AppRuntime) {}

  init() {
    globalThis.window?.addEventListener("storage", this.onStorage);
  }

  close() {
    globalThis.window?.removeEventListener("storage", this.onStorage);
  }

  @computed get kept(): Kept {
    void this.changed;
    return (this.key && readJson(this.runtime.baseStorage, this.key)) || {};
  }

  /** Whether the user may be asked to keep what a page sends. */
  mayKeep(browserTabId: string, url: string): boolean {
    const isPrivate = this.runtime.browser.viewTabs.get(browserTabId)?.incognito !== false;
    return !isPrivate && !this.kept.neverSave?.includes(new URL(url).origin);
  }

  change(changes: Kept) {
    if (!this.key) return;
    this.runtime.baseStorage.set(this.key, JSON.stringify({ ...this.kept, ...changes }));
    this.noteChange();
  }

  private get key(): string {
    const { env, session, space } = this.runtime;
    const { activeSession } = session;
    const { currentSpaceId } = space;
    const isOpen = activeSession && currentSpaceId;
    return isOpen ? `${actorSpacePrefix(env, activeSession, currentSpaceId)}password-fill` : "";
  }

  @action private noteChange() {
    this.changed = {};
  }
}
