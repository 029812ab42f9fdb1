import type { Context } from "hono";

export interface StoredFile {
  mimeType: string;
  content: Uint8Array<ArrayBuffer>;
}

export async function toStoredFile(file: File): Promise<StoredFile> {
  const mimeType = file.type || "application/octet-stream";
  return { mimeType, content: new Uint8Array(await file.arrayBuffer()) };
}

/** Answers with what a user has uploaded. */
export function serveStoredFile(c: Context, { mimeType, content }: StoredFile): Response {
  return c.body(content, 200, untrustedFileHeaders(mimeType));
}

/** Opened as a page, a file does not run as one of ours. */
export function untrustedFileHeaders(mimeType: string): Record<string, string> {
  return {
    "Content-Type": mimeType,
    "Content-Security-Policy": "sandbox",
    "X-Content-Type-Options": "nosniff",
  };
}
