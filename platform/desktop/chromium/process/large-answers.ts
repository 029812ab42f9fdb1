import { randomUUID } from "node:crypto";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { Readable } from "node:stream";
import type { ReadableStream } from "node:stream/web";
import type { StreamedAnswers } from "../../contract.ts";

/** Through the DevTools protocol a body passes in one piece, and as text. */
const largestPiece = 1024 * 1024;

/** A request may have ended before it was led on. */
const waitsMs = 30_000;

/** Streams answers to Chromium, each once and at an address that only its own request is led to. */
export class LargeAnswers implements StreamedAnswers {
  private readonly waiting = new Map<string, Response>();
  private readonly server = createServer((request, answer) => {
    const response = this.take(request.url);
    if (!response?.body) return answer.writeHead(404).end();
    answer.writeHead(response.status, Object.fromEntries(response.headers));
    const body = Readable.fromWeb(response.body as ReadableStream);
    // Whoever asked has gone, or the file has failed half-way.
    body.on("error", () => answer.destroy());
    answer.on("close", () => body.destroy());
    return body.pipe(answer);
  });

  /** Answers the host and port, of which Chromium has to know before it starts. */
  async listen(): Promise<string> {
    await new Promise<void>((resolve) => this.server.listen(0, "127.0.0.1", resolve));
    this.server.unref();
    return this.host;
  }

  /** Null for an answer that is small enough for the protocol. */
  addressOf(response: Response): string | null {
    const isLarge = Number(response.headers.get("Content-Length")) > largestPiece;
    return isLarge && response.body ? this.offer(response) : null;
  }

  offer(response: Response): string {
    // What is saved from there has the last part as its name.
    const path = `/${randomUUID()}/download`;
    this.waiting.set(path, response);
    // One that has failed by then can't be cancelled.
    const refuse = async () => this.take(path)?.body?.cancel();
    setTimeout(() => refuse().catch(() => {}), waitsMs).unref();
    return `http://${this.host}${path}`;
  }

  close() {
    this.server.close();
    this.server.closeAllConnections();
  }

  private get host(): string {
    return `127.0.0.1:${(this.server.address() as AddressInfo).port}`;
  }

  private take(path = ""): Response | undefined {
    const response = this.waiting.get(path);
    this.waiting.delete(path);
    return response;
  }
}
