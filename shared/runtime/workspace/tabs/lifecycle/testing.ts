import { onTestFinished } from "vitest";
import type { startPanes } from "../../panes/testing.ts";
import { TabLifecycleManager } from "./tab-lifecycle-manager.ts";
import { TabLifecycleSubject } from "./tab-lifecycle-subject.ts";
import type { TabLifecycleKind, TabSignals } from "./tab-signals.ts";

type Started = Pick<ReturnType<typeof startPanes>, "runtime">;

/** A tab that has no content, and says of itself what a test wants. */
export class TestSubject extends TabLifecycleSubject {
  kind: TabLifecycleKind = "browser";
  hasNativeView = false;
  /** Awaited before each step. */
  work: () => Promise<void> = async () => {};
  signals: TabSignals = {
    isPinned: false,
    isAudible: false,
    recentlyAudibleUntil: null,
    hasFormInput: false,
    hasUnsavedChanges: false,
    isStreaming: false,
    estimatedMemoryKB: 1000,
  };

  collectSignals(): TabSignals {
    return { ...this.signals, isPinned: this.pinned };
  }

  protected doFreeze() {
    return this.work();
  }
  protected doUnfreeze() {
    return this.work();
  }
  protected async doDiscard() {
    await this.work();
    return !this.isRecalled;
  }
  protected doRestore() {
    return this.work();
  }
}

/** With so many tabs out of sight, the first one unseen for the longest. None is spared because it has just been left. */
export function startLifecycle({ runtime }: Started, count: number) {
  const lifecycle = new TabLifecycleManager(runtime);
  onTestFinished(() => lifecycle.close());
  lifecycle.setConfig({ ...lifecycle.activeConfig, recentlyVisibleMs: 0 });
  const subjects = Array.from({ length: count }, (_, place) => {
    const subject = new TestSubject(runtime, `s${place}`);
    subject.lastVisibleAt += place - count;
    lifecycle.registerSubject(subject);
    return subject;
  });
  const idsOf = (state: TabLifecycleSubject["state"]) =>
    subjects.filter((subject) => subject.state === state).map(({ id }) => id);
  return { lifecycle, subjects, idsOf };
}
