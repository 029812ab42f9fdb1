import { mkdirSync } from "node:fs";
import { rename, stat } from "node:fs/promises";
import { dirname, join } from "node:path";
import { z } from "zod";
import { entryAt, followPath, freePathIn, namesInPath } from "#shared/device/disk-paths.ts";
import type { ComputerMethods, KeptEntry } from "#shared/types/computer-line.ts";
import { type Methods, method } from "../calls.ts";
import type { Places } from "../places.ts";
import { orExplain } from "./file-errors.ts";
import type { KeptEntries } from "./kept-entries.ts";

const ids = z.object({ ids: z.array(z.uuid()) });
const entries = z.object({
  rootPath: z.string(),
  entries: z.array(z.object({ id: z.uuid(), path: z.string() })),
});

type Refused = ComputerMethods["fs.keep"]["result"]["refused"];

/** By these the service deletes and restores what lies in folders of this computer, and nothing beside them. */
export function keepingMethods(places: Places, keptEntries: KeptEntries): Methods {
  const rootAt = async (path: string) => {
    const root = places.resolve(path);
    await orExplain("directory_not_found", stat(root));
    return root;
  };
  const describe = (id: string): KeptEntry[] => {
    const place = keptEntries.find(id);
    const stats = place && entryAt(place);
    return stats ? [{ id, isDir: stats.isDirectory(), size: stats.size }] : [];
  };

  return {
    "fs.keep": method(entries, async ({ rootPath, entries }) => {
      const root = await rootAt(rootPath);
      const kept: KeptEntry[] = [];
      const refused = await refusedOf(entries, async ({ id, path }) => {
        const place = placeIn(root, path);
        if (!entryAt(place)) return;
        await rename(place, keptEntries.placeFor(id, dirname(place)));
        kept.push(...describe(id));
      });
      return { kept, refused };
    }),

    "fs.putBack": method(entries, async ({ rootPath, entries }) => {
      const root = await rootAt(rootPath);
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

/** What lies there itself, be it a link. A link above it that leads out of the folder leads nowhere. */
function placeIn(root: string, path: string): string {
  const names = namesInPath(path) ?? [];
  const name = names.pop();
  const folder = name && followPath(root, names);
  if (!folder) throw new Error(`"${path}" leads to nothing in this folder.`);
  return join(folder, name);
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
