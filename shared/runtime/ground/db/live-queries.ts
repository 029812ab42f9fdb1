import type { SyncDatabase } from "../../../sync/engine.ts";
import type { Disposer } from "../stores/disposers.ts";
import { LiveQuery, type LiveQuerySpec } from "./live-query.ts";

interface Watch {
  spec: LiveQuerySpec;
  priority: number;
  /** None while the watch waits for an engine. */
  query: LiveQuery | null;
}

/** All live queries of a page. They wait for an engine, and move on to the next one. */
export class LiveQueries {
  private readonly watches = new Set<Watch>();

  /** Without an engine the watch begins with the next `bind`. */
  add(spec: LiveQuerySpec, priority: number, engine: SyncDatabase | null): Disposer {
    const watch: Watch = { spec, priority, query: engine && new LiveQuery(engine, spec) };
    this.watches.add(watch);
    return () => {
      this.watches.delete(watch);
      watch.query?.stop();
    };
  }

  /** Starts what waits, in the order of priority, and moves what runs on another engine to this one. */
  bind(engine: SyncDatabase) {
    const waiting = [...this.watches].filter(({ query }) => !query);
    const elsewhere = [...this.watches].filter(({ query }) => query && query.engine !== engine);
    for (const watch of [...waiting.sort((a, b) => a.priority - b.priority), ...elsewhere]) {
      // A delivery of an earlier one may have ended it.
      if (!this.watches.has(watch)) continue;
      watch.query?.stop();
      watch.query = new LiveQuery(engine, watch.spec);
    }
  }
}
