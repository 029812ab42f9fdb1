import { randomUUID } from "node:crypto";
import { createServer, type Server } from "node:http";
import type { AddressInfo } from "node:net";
import { Readable } from "node:stream";
import type { ReadableStream } from "node:stream/web";

/** A body passes through the DevTools protocol in one piece, and as text. */
const largestPiece = 1024 * 1024;

/** Fits answers of any size through the protocol. */
export class Answers {
  private readonly streams = new Map<string, Response>();
  private server: Promise<Server> | null = null;

  /**
   * Who asks for a range asks again for what is missing from it. A download, or a document that names nothing beside
   * it, comes from an address that only this one request gets to know; no other request may follow there.
   */
  async fit(response: Response, isDocument: boolean): Promise<Response> {
    const length = Number(response.headers.get("Content-Length"));
    if (!(length > largestPiece) || !response.body) return response;
    if (response.status === 206) return cutRange(response);
    const isPage = /^text\/html/.test(response.headers.get("Content-Type") ?? "");
    const isDownload = /^attachment/.test(response.headers.get("Content-Disposition") ?? "");
    return isDocument && (isDownload || !isPage) ? this.redirectToStream(response) : response;
  }

  close() {
    this.server?.then((server) => {
      server.close();
      server.closeAllConnections();
    });
  }

  private async redirectToStream(response: Response): Promise<Response> {
    this.server ??= this.serve();
    const { port } = (await this.server).address() as AddressInfo;
    const path = `/${randomUUID()}`;
    this.streams.set(path, response);
    const headers = new Headers(response.headers);
    headers.set("Location", `http://127.0.0.1:${port}${path}`);
    headers.delete("Content-Length");
    return new Response(null, { status: 302, headers });
  }

  private serve(): Promise<Server> {
    const server = createServer((request, answer) => {
      const response = this.streams.get(request.url ?? "");
      this.streams.delete(request.url ?? "");
      if (!response?.body) return answer.writeHead(404).end();
      answer.writeHead(response.status, {
        ...Object.fromEntries(response.headers),
        "Cross-Origin-Resource-Policy": "cross-origin",
      });
      const body = Readable.fromWeb(response.body as ReadableStream);
      // Whoever asked has gone, or the file has failed half-way.
      body.on("error", () => answer.destroy());
      answer.on("close", () => body.destroy());
      return body.pipe(answer);
    });
    server.unref();
    return new Promise((resolve) => server.listen(0, "127.0.0.1", () => resolve(server)));
  }
}

async function cutRange(response: Response): Promise<Response> {
  const [, start = "0", size = "*"] =
    /^bytes (\d+)-\d+\/(\d+|\*)/.exec(response.headers.get("Content-Range") ?? "") ?? [];
  const parts: Uint8Array[] = [];
  let length = 0;
  const reader = (response.body as ReadableStream<Uint8Array>).getReader();
  while (length < largestPiece) {
    const { done, value } = await reader.read();
    if (done) break;
    parts.push(value);
    length += value.length;
  }
  await reader.cancel();
  const body = Buffer.concat(parts).subarray(0, largestPiece);
  const headers = new Headers(response.headers);
  headers.set("Content-Length", String(body.length));
  headers.set("Content-Range", `bytes ${start}-${Number(start) + body.length - 1}/${size}`);
  return new Response(body, { status: 206, headers });
}
