import { renameSync } from "node:fs";
import { dirname } from "node:path";
import { z } from "zod";
import { entryAt, freePathIn } from "#shared/device/disk-paths.ts";
import { hasChangedSince } from "#shared/device/packed-tree.ts";
import type { ComputerMethods, KeptEntry } from "#shared/types/computer-line.ts";
import { changedMeanwhile } from "#shared/types/file-changes.ts";
import { type Methods, method } from "../calls.ts";
import type { Places } from "../places.ts";
import { orExplain } from "./file-errors.ts";
import { awaitDisk, makeFolder, placeIn, rootAt } from "./in-folder.ts";
import type { KeptEntries } from "./kept-entries.ts";

const ids = z.object({ ids: z.array(z.uuid()) });
const keptPath = z.object({ id: z.uuid(), path: z.string(), state: z.string().optional() });
const entries = z.object({ rootPath: z.string(), entries: z.array(keptPath) });

type Refused = ComputerMethods["fs.keep"]["result"]["refused"];

/** By these the service deletes and restores what lies in folders of this computer, and nothing beside them. */
export function keepingMethods(places: Places, keptEntries: KeptEntries): Methods {
  const describe = (id: string): KeptEntry[] => {
    const place = keptEntries.find(id);
    const stats = place && entryAt(place);
    return stats ? [{ id, isDir: stats.isDirectory(), size: stats.size }] : [];
  };
  /** Answers where it lies now. Waits for nothing in between, or others could take the place that is free. */
  const putBack = (root: string, id: string, path: string) => {
    const kept = keptEntries.find(id) ?? "";
    const free = freePathIn(root, path, !entryAt(kept)?.isDirectory());
    const place = placeIn(root, free);
    makeFolder(dirname(place));
    renameSync(kept, place);
    keptEntries.forget(id);
    return free;
  };
  return {
    "fs.keep": method(entries, ({ rootPath, entries }) => {
      const keep = async () => {
        const root = await rootAt(places, rootPath);
        const kept = new Map<string, KeptEntry>();
        const refused = await refusedOf(entries, async ({ id, path, state }) => {
          await awaitDisk(root, dirname(path));
          const place = placeIn(root, path);
          // Whoever writes there goes on under the same name.
          const hasChanged = state && (await hasChangedSince(state, place));
          if (!entryAt(place)) return;
          if (hasChanged) throw new Error(changedMeanwhile);
          const away = keptEntries.placeFor(id, dirname(place));
          renameSync(place, away);
          for (const entry of describe(id)) kept.set(id, entry);
          if (!state || !(await hasChangedSince(state, away))) return;
          putBack(root, id, path);
          kept.delete(id);
          throw new Error(changedMeanwhile);
        });
        return { kept: [...kept.values()], refused };
      };
      return keptEntries.whileRunning(keep());
    }),

    "fs.putBack": method(entries, ({ rootPath, entries }) => {
      const restore = async () => {
        const root = await rootAt(places, rootPath);
        const restored: [string, string][] = [];
        const refused = await refusedOf(entries, async ({ id, path }) => {
          await awaitDisk(root, dirname(path));
          if (keptEntries.find(id)) restored.push([id, putBack(root, id, path)]);
        });
        return { restored, refused };
      };
      return keptEntries.whileRunning(restore());
    }),

    "fs.discard": method(ids, async ({ ids }) => {
      // A copy may be on its way into its place.
      await keptEntries.whenSettled();
      const left = ids.filter((id) => keptEntries.isAway(id));
      for (const id of ids) {
        if (left.includes(id)) continue;
        // An entry that can't be deleted keeps no other back.
        await keptEntries.discard(id).catch(() => left.push(id));
      }
      return { left };
    }),

    "fs.findKept": method(ids, async ({ ids }) => {
      await keptEntries.whenSettled();
      return { kept: ids.flatMap(describe), away: ids.filter((id) => keptEntries.isAway(id)) };
    }),
  };
}

async function refusedOf<Entry extends { id: string }>(
  entries: readonly Entry[],
  change: (entry: Entry) => Promise<void>,
): Promise<Refused> {
  const refused: Refused = [];
  for (const entry of entries) {
    try {
      await orExplain("file_not_found", change(entry));
    } catch (error) {
      refused.push([entry.id, (error as Error).message]);
    }
  }
  return refused;
}
