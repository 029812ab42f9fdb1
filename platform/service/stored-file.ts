import type { Context } from "hono";

export interface StoredFile {
  mimeType: string;
  content: Uint8Array<ArrayBuffer>;
}

export async function toStoredFile(file: File): Promise<StoredFile> {
  const mimeType = file.type || "application/octet-stream";
  return { mimeType, content: new Uint8Array(await file.arrayBuffer()) };
}

/** Answers with what a user has uploaded. Opened as a page, it does not run as one of ours. */
export function serveStoredFile(c: Context, { mimeType, content }: StoredFile): Response {
  return c.body(content, 200, {
    "Content-Type": mimeType,
    "Content-Security-Policy": "sandbox",
    "X-Content-Type-Options": "nosniff",
  });
}
