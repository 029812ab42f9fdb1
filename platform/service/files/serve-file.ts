import { Readable } from "node:stream";
import type { Context } from "hono";
import type { OpenFile } from "./open-file.ts";

/** Answers with a file, or with the range of it that a player asks for. */
export async function serveFile(
  c: Context,
  file: OpenFile,
  ownHeaders: Record<string, string>,
): Promise<Response> {
  const { size } = file;
  const range = rangeOf(c.req.header("Range"), size);
  const headers: Record<string, string> = {
    "Content-Type": file.mimeType,
    "X-Content-Type-Options": "nosniff",
    "Cache-Control": "no-store",
    "Accept-Ranges": "bytes",
    ...ownHeaders,
  };
  if (range === "beyond") {
    await file.close();
    return c.body(null, 416, { ...headers, "Content-Range": `bytes */${size}` });
  }
  const { start, end } = range ?? { start: 0, end: size };
  headers["Content-Length"] = String(end - start);
  if (range) headers["Content-Range"] = `bytes ${start}-${end - 1}/${size}`;
  const status = range ? 206 : 200;
  if (c.req.method === "HEAD" || size === 0) {
    await file.close();
    return c.body(null, status, headers);
  }
  const content = Readable.toWeb(file.stream(start, end));
  return c.body(content as ReadableStream, status, headers);
}

/** Its end is no part of it. Null for the whole file: a header of another form counts as none. */
function rangeOf(header: string | undefined, size: number) {
  const [, first, last] = /^bytes=(\d*)-(\d*)$/.exec(header ?? "") ?? [];
  if (!first && !last) return null;
  if (first && last && Number(last) < Number(first)) return null;
  const start = first ? Number(first) : Math.max(0, size - Number(last));
  const end = first && last ? Math.min(Number(last) + 1, size) : size;
  return start < size ? { start, end } : "beyond";
}
