import { mkdirSync } from "node:fs";
import { rename } from "node:fs/promises";
import { dirname } from "node:path";
import { z } from "zod";
import { entryAt, freePathIn } from "#shared/device/disk-paths.ts";
import { stateOfTree } from "#shared/device/packed-tree.ts";
import type { ComputerMethods, KeptEntry } from "#shared/types/computer-line.ts";
import { CHANGED_MEANWHILE } from "#shared/types/file-changes.ts";
import { type Methods, method } from "../calls.ts";
import type { Places } from "../places.ts";
import { orExplain } from "./file-errors.ts";
import { placeIn, rootAt } from "./in-folder.ts";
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

  return {
    "fs.keep": method(entries, async ({ rootPath, entries }) => {
      const root = await rootAt(places, rootPath);
      const kept: KeptEntry[] = [];
      const refused = await refusedOf(entries, async ({ id, path, state }) => {
        const place = placeIn(root, path);
        const stats = entryAt(place);
        if (!stats) return;
        const away = keptEntries.placeFor(id, dirname(place));
        await rename(place, away);
        // Of a link the content was copied.
        if (state && !stats.isSymbolicLink() && (await stateOfTree(away)) !== state) {
          await rename(away, place);
          keptEntries.forget(id);
          throw new Error(CHANGED_MEANWHILE);
        }
        kept.push(...describe(id));
      });
      return { kept, refused };
    }),

    "fs.putBack": method(entries, async ({ rootPath, entries }) => {
      const root = await rootAt(places, rootPath);
      const restored: [string, string][] = [];
      const refused = await refusedOf(entries, async ({ id, path }) => {
        const kept = keptEntries.find(id);
        if (!kept) return;
        const free = freePathIn(root, path, !entryAt(kept)?.isDirectory());
        const place = placeIn(root, free);
        mkdirSync(dirname(place), { recursive: true });
        await rename(kept, place);
        keptEntries.forget(id);
        restored.push([id, free]);
      });
      return { restored, refused };
    }),

    "fs.discard": method(ids, async ({ ids }) => {
      const away = ids.filter((id) => keptEntries.isAway(id));
      for (const id of ids) if (!away.includes(id)) await keptEntries.discard(id);
      return { away };
    }),

    "fs.findKept": method(ids, ({ ids }) => {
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
