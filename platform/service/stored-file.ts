import type { Context } from "hono";

export interface StoredFile {
  mimeType: string;
  content: Uint8Array<ArrayBuffer>;
}

/** Answers with what a user has uploaded. Opened as a page, it does not run as one of ours. */
export function serveStoredFile(c: Context, { mimeType, content }: StoredFile): Response {
  return c.body(content, 200, {
    "Content-Type": mimeType,
    "Content-Security-Policy": "sandbox",
    "X-Content-Type-Options": "nosniff",
  });
}
