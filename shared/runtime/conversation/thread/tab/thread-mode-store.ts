/*
 * Holds the mode of one thread and settles between two sources, the thread's row and the user.
 * Rows count until setMode has run once; from then on loadFromRow changes nothing. A choice goes
 * to onSet and into the database, while a loaded mode goes to onLoad and is not written back.
 */
import { t } from "@lingui/core/macro";
import { action, observable } from "mobx";
import { updateThreadMode } from "../../../../sync/queries/thread-changes.ts";
import type { ThreadMode } from "../../../../types/chat.ts";
import type { AppRuntime } from "../../../app-runtime.ts";
import {
  DEFAULT_THREAD_MODE,
  isThreadModeEnabled,
  nextThreadMode,
  normalizeThreadMode,
} from "../thread-mode.ts";

export function threadModeInfo(mode: ThreadMode): { label: string; description: string } {
  return mode === "work"
    ? { label: t({ message: "Work", context: "mode" }), description: t`Full access, all tools` }
    : {
        label: t({ message: "Ask", context: "mode" }),
        description: t`Answer questions without making edits`,
      };
}

interface ModeListeners {
  onSet(mode: ThreadMode): void;
  onLoad(mode: ThreadMode): void;
}

/** The mode of a thread: that of its row, until the user chooses one. */
export class ThreadModeStore {
  @observable accessor mode = DEFAULT_THREAD_MODE;
  @observable accessor userToggled = false;

  constructor(
    private readonly runtime: AppRuntime,
    private readonly listeners: ModeListeners,
  ) {}

  get displayLabel(): string {
    return threadModeInfo(this.mode).label;
  }

  /**
   * Null means that the user has chosen nothing here.
   */
  get submitMode(): ThreadMode | null {
    return this.userToggled ? this.mode : null;
  }

  get showModePill(): boolean {
    return this.mode === "ask" && isThreadModeEnabled("ask");
  }

  @action setMode(threadId: string, wanted: ThreadMode) {
    const mode = normalizeThreadMode(wanted);
    // The first choice passes even if it equals the loaded mode, because it ends the following of
    // the row. A listener that calls back with the same mode stops here.
    if (mode === this.mode && this.userToggled) return;
    this.mode = mode;
    this.userToggled = true;
    this.listeners.onSet(mode);
    // The next message carries the mode too.
    this.runtime.db.execute(...updateThreadMode(threadId, mode, Date.now())).catch(() => {});
  }

  cycleMode(threadId: string) {
    this.setMode(threadId, nextThreadMode(this.mode));
  }

  /**
   * This counts as a choice too: submitMode then gives the default, not null.
   */
  clearMode(threadId: string) {
    this.setMode(threadId, DEFAULT_THREAD_MODE);
  }

  @action loadFromRow(value: unknown) {
    if (this.userToggled) return;
    this.mode = normalizeThreadMode(value);
    this.listeners.onLoad(this.mode);
  }
}
