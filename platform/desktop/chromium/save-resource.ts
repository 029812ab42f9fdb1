import { createWriteStream } from "node:fs";
import { rm } from "node:fs/promises";
import { pipeline } from "node:stream/promises";
import type { Protocol } from "devtools-protocol";
import type { DevToolsSession } from "#shared/device/chromium/devtools.ts";

const pieceSize = 1024 * 1024;

/**
 * Fetches an address as the page would, whatever its origin, and writes it to the path that `choosePath`
 * answers for its name. Without one nothing is written.
 */
export async function saveResource(
  session: DevToolsSession,
  { url, frameId }: { url: string; frameId: string },
  choosePath: (name: string) => Promise<string | undefined>,
) {
  const options = { disableCache: false, includeCredentials: true };
  const { resource } = await session.send("Network.loadNetworkResource", { url, frameId, options });
  const { success, httpStatusCode = 0, netErrorName, headers = {}, stream: handle } = resource;
  if (!success || !handle) throw new Error(`${url}: ${netErrorName || httpStatusCode}`);
  try {
    const path = await choosePath(nameOf(url, headers));
    if (!path) return;
    await pipeline(readPieces(session, handle), createWriteStream(path)).catch(async (error) => {
      await rm(path, { force: true });
      throw error;
    });
  } finally {
    session.tell("IO.close", { handle });
  }
}

async function* readPieces(session: DevToolsSession, handle: string) {
  for (let isEnd = false; !isEnd; ) {
    const piece = await session.send("IO.read", { handle, size: pieceSize });
    yield Buffer.from(piece.data, piece.base64Encoded ? "base64" : "utf8");
    isEnd = piece.eof;
  }
}

/** The last word of the address. One without an ending gets that of its type: "image/png" is "png". */
function nameOf(url: string, headers: Protocol.Network.Headers): string {
  const { pathname, hostname } = new URL(url);
  const last = pathname.split("/").findLast(Boolean) ?? hostname;
  const name = decode(last).replace(/[/\\\0]/g, "-");
  const type = Object.entries(headers).find(([key]) => key.toLowerCase() === "content-type")?.[1];
  const [, ending] = /^\w+\/([a-z\d]+)/i.exec(type ?? "") ?? [];
  return /\.\w{1,5}$/.test(name) || !ending ? name : `${name}.${ending.replace("jpeg", "jpg")}`;
}

function decode(text: string): string {
  try {
    return decodeURIComponent(text);
  } catch {
    return text;
  }
}
