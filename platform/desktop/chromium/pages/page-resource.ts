import { createWriteStream } from "node:fs";
import { rm } from "node:fs/promises";
import { pipeline } from "node:stream/promises";
import type { Protocol } from "devtools-protocol";
import type { DevToolsSession } from "#shared/device/chromium/devtools.ts";

const pieceSize = 1024 * 1024;

/** What an address gives to a page, whatever its origin: the page's own scripts could not read all of it. */
export class PageResource {
  private constructor(
    private readonly session: DevToolsSession,
    private readonly handle: string,
    /** Such as "image/png"; empty when nothing tells it. */
    readonly type: string,
  ) {}

  /** Rejects when the address gives nothing. */
  static async open(session: DevToolsSession, frameId: string, url: string): Promise<PageResource> {
    const options = { disableCache: false, includeCredentials: true };
    const request = { url, frameId, options };
    const { resource } = await session.send("Network.loadNetworkResource", request);
    const { success, httpStatusCode, netErrorName, headers = {}, stream } = resource;
    if (!success || !stream) throw new Error(`${url}: ${httpStatusCode || netErrorName}`);
    return new PageResource(session, stream, typeIn(headers));
  }

  close() {
    this.session.tell("IO.close", { handle: this.handle });
  }

  async saveTo(path: string) {
    await pipeline(this.readPieces(), createWriteStream(path)).catch(async (error) => {
      // Half a picture would pass for a whole one.
      await rm(path, { force: true });
      throw error;
    });
  }

  async toDataURL(): Promise<string> {
    const pieces: Buffer[] = [];
    for await (const piece of this.readPieces()) pieces.push(piece);
    return `data:${this.type};base64,${Buffer.concat(pieces).toString("base64")}`;
  }

  private async *readPieces() {
    for (let isEnd = false; !isEnd; ) {
      const piece = await this.session.send("IO.read", { handle: this.handle, size: pieceSize });
      yield Buffer.from(piece.data, piece.base64Encoded ? "base64" : "utf8");
      isEnd = piece.eof;
    }
  }
}

function typeIn(headers: Protocol.Network.Headers): string {
  const isType = ([name]: [string, string]) => name.toLowerCase() === "content-type";
  const [, value = ""] = Object.entries(headers).find(isType) ?? [];
  return value.replace(/;.*/, "").trim().toLowerCase();
}
