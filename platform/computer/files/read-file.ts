import { type FileHandle, open, stat } from "node:fs/promises";
import { pieceBytes } from "#shared/types/computer-line.ts";
import { fileNotFound } from "#shared/types/failure-codes.ts";
import { orExplain } from "./file-errors.ts";

/** Reads a file, or a part of it, in pieces of base64 that can be joined. */
export async function* readPieces(
  path: string,
  { offset = 0, length = Number.POSITIVE_INFINITY }: { offset?: number; length?: number },
): AsyncGenerator<string> {
  const stats = await orExplain("file_not_found", stat(path));
  // To open a pipe would wait for whoever writes to it.
  if (!stats.isFile()) throw new Error(fileNotFound);
  const file = await orExplain("file_not_found", open(path));
  try {
    for (let at = offset, end = offset + length; at < end; ) {
      const bytes = await fill(file, at, Math.min(pieceBytes, end - at));
      if (bytes.length > 0) yield bytes.toString("base64");
      if (bytes.length < pieceBytes) return;
      at += bytes.length;
    }
  } finally {
    await file.close();
  }
}

/** Fewer bytes only at the end of the file. */
async function fill(file: FileHandle, position: number, length: number): Promise<Buffer> {
  const buffer = Buffer.allocUnsafe(length);
  let filled = 0;
  while (filled < length) {
    const { bytesRead } = await file.read(buffer, filled, length - filled, position + filled);
    if (bytesRead === 0) break;
    filled += bytesRead;
  }
  return buffer.subarray(0, filled);
}
