import { fetchWeb } from "#shared/device/fetch-web.ts";
import { isRecord } from "#shared/json.ts";
import type { Clock } from "../clock.ts";
import { mediaTypeOf, typeOfFile } from "./picture-types.ts";

/** For both, an icon of some site must not hold up the shell: all windows live by it. */
const patienceMs = 10_000;
const maxBytes = 5 * 1024 * 1024;

export interface Picture {
  bytes: Uint8Array;
  /** As the server tells it; empty when nothing does. */
  contentType: string;
}

/** Null for a picture that does not come, or that is none. */
export async function fetchPicture(
  clock: Clock,
  address: string,
  headers: Record<string, string>,
): Promise<Picture | null> {
  if (!URL.canParse(address)) return null;
  const url = new URL(address);
  if (!/^https?:$/.test(url.protocol)) return null;

  const aborter = new AbortController();
  const stopWaiting = clock.after(patienceMs, () => aborter.abort());
  try {
    const response = await fetchWeb(url, { headers, signal: aborter.signal });
    const contentType = contentTypeOf(response, url);
    // Many sites answer with their start page what they do not have.
    if (!response.ok || mediaTypeOf(contentType) === "text/html") return null;
    const bytes = await readAtMost(maxBytes, response);
    return bytes && { bytes, contentType };
  } catch {
    return null;
  } finally {
    stopWaiting();
    // What has not been read by now is not wanted.
    aborter.abort();
  }
}

/** Of what a page sends along, only what says who asks. */
export function sanitizeAssetRequestHeaders(headers: unknown): Record<string, string> {
  const sent = Object.entries(isRecord(headers) ? headers : {}).filter(
    (header): header is [string, string] =>
      typeof header[1] === "string" && /^(authorization|cookie)$/i.test(header[0]),
  );
  return Object.fromEntries(sent);
}

function contentTypeOf({ headers }: Response, { pathname }: URL): string {
  const told = headers.get("Content-Type") ?? "";
  const tellsNothing = ["", "application/octet-stream"].includes(mediaTypeOf(told));
  return (tellsNothing && typeOfFile(pathname)) || told;
}

async function readAtMost(limit: number, { body }: Response): Promise<Uint8Array | null> {
  const chunks: Uint8Array[] = [];
  let size = 0;
  for await (const chunk of body ?? []) {
    size += chunk.length;
    if (size > limit) return null;
    chunks.push(chunk);
  }
  return Buffer.concat(chunks);
}
