import { open } from "node:fs/promises";
import { Readable } from "node:stream";
import { getMimeType, mimes } from "hono/utils/mime";
import { fileNotFound } from "#shared/types/failure-codes.ts";
import { MEDIA_MIME_BY_EXTENSION } from "#shared/types/file-types.ts";
import { Refusal } from "../refusal.ts";
import type { StoredFile } from "../stored-file.ts";

/** A file for one answer. Whoever has it closes it, or reads a stream of it to the end. */
export interface OpenFile {
  readonly mimeType: string;
  readonly size: number;
  /** The bytes from `start` up to `end`, which is not among them. */
  read(start: number, end: number): Promise<Buffer>;
  /** The same bit by bit. The file is closed after it. */
  stream(start: number, end: number): Readable;
  close(): Promise<void>;
}

const plainText = "text/plain; charset=utf-8";

/** An agent's ".ts" is source code, not a video. */
const mimeTypes = {
  ...mimes,
  ...MEDIA_MIME_BY_EXTENSION,
  md: "text/markdown; charset=utf-8",
  ts: plainText,
};

/** So much of a file without a known ending tells whether it is text. */
export const sampleLength = 65_536;

export async function openDiskFile(path: string): Promise<OpenFile> {
  const file = await open(path).catch(() => {
    throw new Refusal(404, fileNotFound);
  });
  const read = async (start: number, end: number) => {
    const { buffer, bytesRead } = await file.read(Buffer.alloc(end - start), 0, end - start, start);
    return buffer.subarray(0, bytesRead);
  };
  const { size } = await file.stat();
  return {
    mimeType: await mimeTypeOf(path, () => read(0, sampleLength)),
    size,
    read,
    stream: (start, end) => file.createReadStream({ start, end: end - 1 }),
    close: () => file.close(),
  };
}

export function openStoredFile({ mimeType, content }: StoredFile): OpenFile {
  const bytes = Buffer.from(content.buffer, content.byteOffset, content.length);
  return {
    mimeType,
    size: bytes.length,
    read: async (start, end) => bytes.subarray(start, end),
    stream: (start, end) => Readable.from(bytes.subarray(start, end)),
    close: async () => {},
  };
}

/** By its name, or else by the beginning of its content. */
export async function mimeTypeOf(path: string, readSample: () => Promise<Buffer>) {
  return getMimeType(path, mimeTypes) ?? sniffedType(await readSample());
}

function sniffedType(sample: Buffer): string {
  try {
    // The sample may end within a character.
    new TextDecoder("utf-8", { fatal: true }).decode(sample, { stream: true });
    return plainText;
  } catch {
    return "application/octet-stream";
  }
}
