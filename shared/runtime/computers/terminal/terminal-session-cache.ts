/*
 * Shares one database watch per shell among all views that ask for the same session id, and
 * mirrors its row into an observable map. `watch` starts or joins a watch, `get` reads the latest
 * answer, and the last `unwatch` stops the watch and forgets the answer. So each `watch` needs
 * exactly one matching `unwatch`.
 */
import { observable, runInAction } from "mobx";
import { selectTerminalSessionTarget } from "../../../sync/queries/computers.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import type { Disposer } from "../../ground/stores/disposers.ts";
import { EmptyModule } from "../../ground/stores/runtime-module.ts";

export interface TerminalSessionTarget {
  computerId: string;
  shell: string | null;
  cwd: string | null;
}

interface Watch {
  watchers: number;
  stop: Disposer;
}

/** Where the shells that messages tell of run, as long as a view shows one. */
export class TerminalSessionCache extends EmptyModule {
  /** Null for a shell that has ended. */
  private readonly targets = observable.map<string, TerminalSessionTarget | null>(
    {},
    { deep: false },
  );
  private readonly watches = new Map<string, Watch>();

  constructor(private readonly runtime: AppRuntime) {
    super();
  }

  override close() {
    for (const { stop } of this.watches.values()) stop();
    this.watches.clear();
    // An `unwatch` that comes after this finds no entry and returns.
    runInAction(() => this.targets.clear());
  }

  watch(sessionId: string) {
    const watch = this.watches.get(sessionId) ?? this.begin(sessionId);
    // `begin` leaves the count at 0, so the first watcher makes it 1 here.
    watch.watchers++;
  }

  unwatch(sessionId: string) {
    const watch = this.watches.get(sessionId);
    // With two watchers the first call leaves 1 and returns; the second reaches 0 and goes on to
    // stop the watch.
    if (!watch || --watch.watchers > 0) return;
    watch.stop();
    this.watches.delete(sessionId);
    runInAction(() => this.targets.delete(sessionId));
  }

  /** Undefined until it is known. */
  get(sessionId: string): TerminalSessionTarget | null | undefined {
    return this.targets.get(sessionId);
  }

  private begin(sessionId: string): Watch {
    const stop = this.runtime.db.watchRows(
      ...selectTerminalSessionTarget(sessionId),
      ([row]) => {
        const target = row && {
          computerId: String(row.computer_id),
          shell: row.shell as string | null,
          cwd: row.cwd as string | null,
        };
        // An empty result is stored as null, which keeps "no such row" apart from "no answer yet".
        this.targets.set(sessionId, target ?? null);
      },
      runInAction,
    );
    const watch = { watchers: 0, stop };
    this.watches.set(sessionId, watch);
    return watch;
  }
}
