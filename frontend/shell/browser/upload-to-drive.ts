/*
 * Posts one file as a multipart form and turns each outcome into an answer: where the service has
 * saved it, or a message that begins with the failure text. Finding the path, reading the file,
 * sending and parsing the reply share one try, so an error from any of them becomes such a
 * message.
 */
import { openAsBlob } from "node:fs";
import { toError } from "#shared/to-error.ts";
import type { DriveUpload, DriveUploadResult } from "#shared/types/browser-downloads.ts";
import { exactServiceUrl } from "#shared/url/own-addresses.ts";

/** Sends a file to the service, which puts it into the drive of a space. */
export async function uploadToDrive(
  { tempPath, filename, mimeType, spaceId, containerId, path, apiUrl, authHeaders }: DriveUpload,
  /** Throws for what is no download. */
  pathOf: (tempPath: string) => string,
  failure = "Could not save to space",
): Promise<DriveUploadResult> {
  if (!apiUrl) return { ok: false, message: `${failure}: missing API URL` };
  try {
    const type = mimeType || "application/octet-stream";
    const form = new FormData();
    // Read piece by piece while it is sent.
    form.set("file", await openAsBlob(pathOf(tempPath), { type }), filename);
    if (containerId) form.set("containerId", containerId);
    form.set("path", path);
    form.set("keepsOther", "true");
    const route = `/spaces/${encodeURIComponent(spaceId)}/drive/upload`;
    // The route begins with a slash and so replaces any path of the base.
    const url = new URL(route, exactServiceUrl(apiUrl));
    // Fetch adds the multipart type with its boundary, unless the headers already name a type.
    const response = await fetch(url, { method: "POST", headers: authHeaders, body: form });
    if (!response.ok) return { ok: false, message: `${failure} (${response.status})` };
    const saved = (await response.json()) as { containerId?: string; path?: string };
    return { ok: true, containerId: saved.containerId ?? null, path: saved.path ?? null };
  } catch (error) {
    return { ok: false, message: `${failure}${reasonOf(error)}` };
  }
}

function reasonOf(error: unknown): string {
  const { message, cause } = toError(error);
  const because = cause instanceof Error && cause.message ? ` (${cause.message})` : "";
  // "fetch failed" with the cause "other side closed" gives ": fetch failed (other side closed)".
  return (message && `: ${message}`) + because;
}
