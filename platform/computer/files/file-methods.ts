import { realpathSync } from "node:fs";
import { stat } from "node:fs/promises";
import { relative } from "node:path";
import { z } from "zod";
import { followPath, isRunnable, namesInPath } from "#shared/device/disk-paths.ts";
import { FolderSearch } from "#shared/device/search-folder.ts";
import { type Methods, method } from "../calls.ts";
import type { Places } from "../places.ts";
import { orExplain } from "./file-errors.ts";
import { awaitDisk } from "./in-folder.ts";
import { listFolder } from "./list-folder.ts";
import { readPieces } from "./read-file.ts";
import { writeWhole } from "./write-file.ts";

/** A text can't be much longer than what this gives in base64. */
const maxBytesAtOnce = 256 * 2 ** 20;

/** Whoever has typed a text waits for what is found. */
const maxSearchMs = 5_000;

const ofFile = z.object({ filePath: z.string() });
const ofNewContent = ofFile.extend({
  data: z.base64(),
  replaces: z.string().nullish(),
  isRunnable: z.boolean().optional(),
  modifiedAt: z.number().optional(),
});
const ofPart = ofFile.extend({
  offset: z.int().min(0).optional(),
  length: z.int().min(0).optional(),
});
const ofFolder = z.object({
  dirPath: z.string(),
  limit: z.int().min(1).optional(),
  cursor: z.string().optional(),
});
const belowRoot = z.object({ rootPath: z.string(), path: z.string() });
const ofSearch = z.object({
  dirPath: z.string(),
  query: z.string().min(1),
  limit: z.int().min(1).max(1_000),
});

export function fileMethods(places: Places): Methods {
  return {
    "fs.list": method(ofFolder, ({ dirPath, ...page }) => {
      return listFolder(places.resolve(dirPath), page);
    }),

    "fs.read": method(ofPart, async ({ filePath, ...part }, { signal, sendPiece }) => {
      const pieces: string[] = [];
      let length = 0;
      for await (const piece of readPieces(places.resolve(filePath), part)) {
        signal.throwIfAborted();
        if (sendPiece) {
          await sendPiece(piece);
          continue;
        }
        pieces.push(piece);
        length += piece.length;
        if (length > (maxBytesAtOnce * 4) / 3) throw new Error("The file is too large.");
      }
      return sendPiece ? {} : { data: pieces.join("") };
    }),

    "fs.search": method(ofSearch, async ({ dirPath, query, limit }, context) => {
      const folder = places.resolve(dirPath);
      await listFolder(folder, { limit: 1 });
      const signal = AbortSignal.any([context.signal, AbortSignal.timeout(maxSearchMs)]);
      const search = new FolderSearch(folder, { query, signal });
      const lines = await search.find(limit);
      return { lines, isWhole: search.isWhole && !signal.aborted };
    }),

    "fs.follow": method(belowRoot, async ({ rootPath, path }) => {
      const root = places.resolve(rootPath);
      const names = namesInPath(path);
      await awaitDisk(root, path);
      const found = names && followPath(root, names);
      return { path: found && relative(realpathSync(root), found) };
    }),

    "fs.stat": method(ofFile, async ({ filePath }) => {
      const stats = await orExplain("file_not_found", stat(places.resolve(filePath)));
      const { size, mtimeMs, ctimeMs } = stats;
      const kind = { isFile: stats.isFile(), isDirectory: stats.isDirectory() };
      return { size, mtimeMs, ctimeMs, ...kind, isRunnable: isRunnable(stats) };
    }),

    "fs.write": method(ofNewContent, async ({ filePath, data, ...options }) => {
      const content = Buffer.from(data, "base64");
      return { success: await writeWhole(places.resolve(filePath), content, options) };
    }),
  };
}
