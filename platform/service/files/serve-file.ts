import { type FileHandle, open } from "node:fs/promises";
import { Readable } from "node:stream";
import type { Context } from "hono";
import { getMimeType, mimes } from "hono/utils/mime";
import { Refusal } from "../refusal.ts";
import { untrustedFileHeaders } from "../stored-file.ts";
import { fileNotFound } from "./not-found.ts";

const plainText = "text/plain; charset=utf-8";

/** An agent's ".ts" is source code, not a video. */
const mimeTypes = {
  ...mimes,
  md: "text/markdown; charset=utf-8",
  ts: plainText,
  wav: "audio/wav",
};

/** So much of a file without a known ending tells whether it is text. */
const sampleLength = 65_536;

/** Answers with a file of the disk, or with the range of it that a player asks for. */
export async function serveFile(c: Context, path: string): Promise<Response> {
  const file = await open(path).catch(() => {
    throw new Refusal(404, fileNotFound);
  });
  let isStreaming = false;
  try {
    const { size } = await file.stat();
    const range = rangeOf(c.req.header("Range"), size);
    const headers: Record<string, string> = {
      ...untrustedFileHeaders(await mimeTypeOf(path, file)),
      "Cache-Control": "no-store",
      "Accept-Ranges": "bytes",
    };
    if (range === "beyond") {
      return c.body(null, 416, { ...headers, "Content-Range": `bytes */${size}` });
    }
    const { start, end } = range ?? { start: 0, end: size - 1 };
    headers["Content-Length"] = String(end - start + 1);
    if (range) headers["Content-Range"] = `bytes ${start}-${end}/${size}`;
    const status = range ? 206 : 200;
    if (c.req.method === "HEAD" || size === 0) return c.body(null, status, headers);
    isStreaming = true;
    const content = Readable.toWeb(file.createReadStream({ start, end }));
    return c.body(content as ReadableStream, status, headers);
  } finally {
    if (!isStreaming) await file.close();
  }
}

/** Null for the whole file: a header of another form counts as none. */
function rangeOf(header: string | undefined, size: number) {
  const [, first, last] = /^bytes=(\d*)-(\d*)$/.exec(header ?? "") ?? [];
  if (!first && !last) return null;
  const start = first ? Number(first) : Math.max(0, size - Number(last));
  const end = first && last ? Math.min(Number(last), size - 1) : size - 1;
  if (first && last && Number(last) < start) return null;
  return start < size ? { start, end } : "beyond";
}

async function mimeTypeOf(path: string, file: FileHandle): Promise<string> {
  const known = getMimeType(path, mimeTypes);
  if (known) return known;
  const { buffer, bytesRead } = await file.read(Buffer.alloc(sampleLength), 0, sampleLength, 0);
  try {
    // The sample may end within a character.
    new TextDecoder("utf-8", { fatal: true }).decode(buffer.subarray(0, bytesRead), {
      stream: true,
    });
    return plainText;
  } catch {
    return "application/octet-stream";
  }
}
