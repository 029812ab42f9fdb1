import { createReadStream } from "node:fs";
import { stat } from "node:fs/promises";
import { Readable } from "node:stream";

interface ByteRange {
  start: number;
  /** The last byte, which is part of it. */
  end: number;
  /** A range was asked for. */
  partial: boolean;
}

/** Of several ranges the first one counts. One that the file does not have is the caller's to refuse. */
export function parseRange(header: string | null, size: number): ByteRange {
  const [, first, last] = /bytes=(\d*)-(\d*)/.exec(header ?? "") ?? [];
  const end = size - 1;
  if (first === undefined) return { start: 0, end, partial: false };
  if (!first && last) return { start: Math.max(0, size - Number(last)), end, partial: true };
  return { start: Number(first), end: last ? Math.min(Number(last), end) : end, partial: true };
}

/** Answers with a file, or the range of it, bit by bit: a player asks for the rest of a film again and again. */
export async function fileResponse(
  path: string,
  rangeHeader: string | null,
  ownHeaders: Record<string, string>,
): Promise<Response> {
  // A path may also have signs that no file has.
  const file = await stat(path).catch(() => null);
  if (!file?.isFile()) return new Response("not found", { status: 404 });
  const { size } = file;
  const { start, end, partial } = parseRange(rangeHeader, size);
  if (partial && (start > end || start >= size)) {
    return new Response(null, { status: 416, headers: { "Content-Range": `bytes */${size}` } });
  }
  const headers = {
    "Accept-Ranges": "bytes",
    "Content-Length": String(end - start + 1),
    "Cache-Control": "no-store",
    ...(partial && { "Content-Range": `bytes ${start}-${end}/${size}` }),
    ...ownHeaders,
  };
  const body = size === 0 ? null : Readable.toWeb(createReadStream(path, { start, end }));
  return new Response(body as ReadableStream | null, { status: partial ? 206 : 200, headers });
}
