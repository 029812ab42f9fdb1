import type { SchemeRequest } from "#platform/desktop/contract.ts";
import { attempt } from "#shared/attempt.ts";
import { attachmentNamed } from "#shared/url/attachment-header.ts";
import { isOwnPage } from "../ipc/page-calls.ts";
import type { Shell } from "../shell.ts";
import { fileResponse } from "./file-response.ts";

/** Films and sound of this device, straight from the disk. Any file has an address here, so only our own pages ask. */
export function registerLocalMediaProtocol({ host }: Shell) {
  host.sessions.default.handleScheme("tovane-local", async (request) => {
    const response = await answer(request);
    // A document that came to be shown all the same could read every other file.
    response.headers.set("Content-Security-Policy", "sandbox");
    return response;
  });
}

async function answer({ url, headers, page, isMainFrame, isDocument }: SchemeRequest) {
  if (!page || !isOwnPage(page) || !isMainFrame) return new Response("forbidden", { status: 403 });
  const file = attempt(() => decodeRequest(url));
  if (!file) return new Response("bad request", { status: 400 });
  const { absPath, mime } = file;
  const response = await buildMediaResponse(absPath, mime, headers.get("Range"));
  // What a frame opens is saved, and never shown.
  if (isDocument) response.headers.set("Content-Disposition", attachmentNamed(absPath));
  return response;
}

export function decodeRequest(url: string): { absPath: string; mime: string } {
  const { pathname, searchParams } = new URL(url);
  const absPath = Buffer.from(pathname.replace(/^\/+/, ""), "base64url").toString();
  return { absPath, mime: searchParams.get("mime") || "application/octet-stream" };
}

export function buildMediaResponse(path: string, mime: string, rangeHeader: string | null) {
  return fileResponse(path, rangeHeader, { "Content-Type": mime });
}
