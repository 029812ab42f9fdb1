import { stat } from "node:fs/promises";
import { z } from "zod";
import { keptFolder } from "#shared/device/disk-paths.ts";
import { type Caller, type Methods, method } from "../calls.ts";
import type { Places } from "../places.ts";
import { orExplain } from "./file-errors.ts";
import { WatchedTree } from "./watched-tree.ts";

interface Watch {
  root: string;
  tree: WatchedTree;
  opened: Promise<void>;
  /** Several windows may watch the same folder by the same id. */
  count: number;
}

const ofWatch = z.object({ watchId: z.string() });
const watchParams = ofWatch.extend({
  rootPath: z.string(),
  excludes: z.array(z.string()).default([]),
});

/** The folders that callers follow, each by an id of the caller's. */
export class Watches {
  private readonly watches = new Map<Caller, Map<string, Watch>>();

  constructor(private readonly places: Places) {}

  methods(): Methods {
    return {
      "fs.watchRoot": method(watchParams, async ({ watchId, rootPath, excludes }, { caller }) => {
        const root = this.places.resolve(rootPath);
        // Nothing would tell of it once it is there.
        await orExplain("directory_not_found", stat(root));
        const own = this.watches.get(caller) ?? new Map<string, Watch>();
        this.watches.set(caller, own);
        const known = own.get(watchId);
        if (known?.root === root) {
          known.count++;
          await known.opened;
          return { success: true };
        }
        known?.tree.close();
        const tree = new WatchedTree(root, new Set([...excludes, keptFolder]), (event) => {
          caller.send({ type: "watch-event", watchId, event });
        });
        const opened = tree.open();
        own.set(watchId, { root, tree, opened, count: 1 });
        await opened;
        return { success: true };
      }),

      "fs.unwatchRoot": method(ofWatch, ({ watchId }, { caller }) => {
        const own = this.watches.get(caller);
        const watch = own?.get(watchId);
        if (own && watch && --watch.count === 0) {
          watch.tree.close();
          own.delete(watchId);
        }
        return { success: true };
      }),
    };
  }

  forget(caller: Caller) {
    for (const { tree } of this.watches.get(caller)?.values() ?? []) tree.close();
    this.watches.delete(caller);
  }
}
