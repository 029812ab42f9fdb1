import { mkdirSync, renameSync } from "node:fs";
import { basename, dirname, sep } from "node:path";
import { z } from "zod";
import { entryAt, followPath, namesInPath, statsAt } from "#shared/device/disk-paths.ts";
import { flushFolder } from "#shared/device/flushed-files.ts";
import { packTree, TreeWriter } from "#shared/device/packed-tree.ts";
import type { PathInFolder } from "#shared/types/computer-line.ts";
import { nameTakenText } from "#shared/types/file-changes.ts";
import { type Methods, method } from "../calls.ts";
import type { Places } from "../places.ts";
import { ArrivingTree } from "./arriving-tree.ts";
import { orExplain } from "./file-errors.ts";
import { placeIn, rootAt } from "./in-folder.ts";
import type { KeptEntries } from "./kept-entries.ts";

const inFolder = z.object({ rootPath: z.string(), path: z.string() });
const ofCopy = z.object({ id: z.uuid(), to: inFolder });
const piece = ofCopy.extend({ number: z.int(), data: z.base64(), isLast: z.boolean() });

/**
 * By these the service copies and moves between folders of this computer and others. What comes is kept until it is
 * whole, and then renamed into its place.
 */
export function transferMethods(places: Places, keptEntries: KeptEntries): Methods {
  const { arriving } = keptEntries;

  const placeOf = async ({ rootPath, path }: PathInFolder) => {
    return placeIn(await rootAt(places, rootPath), path);
  };
  /** Elsewhere a link would lead nowhere, so its content is copied. */
  const contentOf = async ({ rootPath, path }: PathInFolder) => {
    const content = followPath(await rootAt(places, rootPath), namesInPath(path) ?? []);
    if (!content || !statsAt(content)) throw new Error(`"${basename(path)}" is no longer there.`);
    return content;
  };
  const writerFor = async (id: string, to: PathInFolder) => {
    const place = await placeOf(to);
    if (entryAt(place)) throw new Error(nameTakenText);
    return new TreeWriter(keptEntries.placeFor(id, nearestFolder(dirname(place))));
  };

  return {
    "fs.pack": method(inFolder, async (from, { signal, sendPiece }) => {
      if (!sendPiece) throw new Error("Only the service can take this.");
      const pack = async () => {
        for await (const bytes of packTree(await contentOf(from))) {
          signal.throwIfAborted();
          await sendPiece(bytes.toString("base64"));
        }
      };
      await orExplain("file_not_found", pack());
      return {};
    }),

    "fs.unpack": method(piece, async ({ id, to, number, data, isLast }) => {
      const tree = arriving.get(id) ?? new ArrivingTree(() => writerFor(id, to));
      arriving.set(id, tree);
      try {
        await orExplain("directory_not_found", tree.add(number, Buffer.from(data, "base64")));
        return { state: isLast ? await tree.end() : null };
      } finally {
        if (isLast) {
          arriving.delete(id);
          await tree.close();
        }
      }
    }),

    "fs.copy": method(ofCopy.extend({ from: inFolder }), async ({ id, from, to }, { signal }) => {
      const writer = await writerFor(id, to);
      const copy = async () => {
        for await (const bytes of packTree(await contentOf(from))) {
          signal.throwIfAborted();
          await writer.add(bytes);
        }
        return { state: await writer.end() };
      };
      return orExplain("file_not_found", copy()).finally(() => writer.close());
    }),

    "fs.place": method(ofCopy.extend({ within: z.string().optional() }), async (copy) => {
      const { id, to, within } = copy;
      const place = await placeOf(to);
      const copied = keptEntries.find(id) ?? "";
      // Whoever moves it deletes the other one next.
      await flushFolder(copied);
      const above =
        within === undefined ? dirname(place) : await contentOf({ ...to, path: within });
      const put = async () => {
        requireRoom(place, above);
        mkdirSync(dirname(place), { recursive: true });
        renameSync(copied, place);
      };
      await orExplain("file_not_found", put());
      keptEntries.forget(id);
      return { success: true };
    }),

    "fs.move": method(z.object({ from: inFolder, to: inFolder }), async ({ from, to }) => {
      const [source, place] = [await placeOf(from), await placeOf(to)];
      if (place.startsWith(source + sep)) throw new Error("A folder can't lie in itself.");
      const move = async () => {
        requireRoom(place, dirname(place));
        try {
          renameSync(source, place);
          return true;
        } catch (error) {
          if ((error as NodeJS.ErrnoException).code === "EXDEV") return false;
          throw error;
        }
      };
      return { isMoved: await orExplain("file_not_found", move()) };
    }),
  };
}

/** To be followed by the change at once, or others could take the place. */
function requireRoom(place: string, folder: string) {
  if (!statsAt(folder)?.isDirectory()) throw new Error("This folder is no longer there.");
  if (entryAt(place)) throw new Error(nameTakenText);
}

function nearestFolder(folder: string): string {
  return statsAt(folder) ? folder : nearestFolder(dirname(folder));
}
