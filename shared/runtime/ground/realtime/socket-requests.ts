import { type RequestChannelMessage, requestChannel } from "../../../types/realtime.ts";
import type { MuxClient } from "./mux-client.ts";

interface Exchange {
  /** Null once it has been sent. */
  question: RequestChannelMessage | null;
  answer(response: Response): void;
  fail(error: unknown): void;
  body?: ReadableStreamDefaultController<Uint8Array>;
}

/**
 * Sends requests over the page's web socket, which is none of the few connections that a browser keeps
 * for requests. So an answer may go on for as long as it likes, and no other one waits for it.
 */
export class SocketRequests {
  private readonly exchanges = new Map<string, Exchange>();
  private readonly encoder = new TextEncoder();
  private isListening = false;

  constructor(private readonly mux: MuxClient) {}

  /** As the browser's own, for bodies of text. Without a socket the request waits for the next one. */
  async fetch(path: string, { method = "GET", headers, body, signal }: RequestInit) {
    signal?.throwIfAborted();
    this.listen();
    const id = crypto.randomUUID();
    const answer = new Promise<Response>((resolve, reject) => {
      const given = Object.fromEntries(new Headers(headers));
      const text = typeof body === "string" ? body : undefined;
      const question = { type: "ask", id, method, path, headers: given, body: text } as const;
      this.exchanges.set(id, { question, answer: resolve, fail: reject });
    });
    signal?.addEventListener("abort", () => this.leave(id, signal.reason), { once: true });
    if (this.mux.isReady) this.askAll();
    else this.mux.retryNow();
    return answer;
  }

  private listen() {
    if (this.isListening) return;
    this.isListening = true;
    this.mux.registerChannel(requestChannel, {
      onJson: (message) => this.receive(message as RequestChannelMessage),
      onReconnect: () => this.askAll(),
      onDisconnect: () => this.failAsked(),
    });
  }

  private askAll() {
    for (const exchange of this.exchanges.values()) {
      if (exchange.question) this.mux.sendJson(requestChannel, exchange.question);
      exchange.question = null;
    }
  }

  private failAsked() {
    for (const [id, { question }] of [...this.exchanges]) if (!question) this.end(id, lineBroken());
  }

  private receive(message: RequestChannelMessage) {
    const exchange = this.exchanges.get(message.id);
    if (!exchange) return;
    const { id, type } = message;
    if (type === "answer") {
      const body = new ReadableStream<Uint8Array>({
        start: (controller) => {
          exchange.body = controller;
        },
        cancel: (reason) => this.leave(id, reason),
      });
      exchange.answer(new Response(body, { status: message.status }));
    } else if (type === "text") exchange.body?.enqueue(this.encoder.encode(message.text));
    else if (type === "end") this.end(id);
    else if (type === "cut") this.end(id, lineBroken());
  }

  private leave(id: string, reason: unknown) {
    const wasAsked = this.exchanges.get(id)?.question === null;
    this.end(id, reason ?? new DOMException("The answer is no longer wanted", "AbortError"));
    if (wasAsked && this.mux.isReady) this.mux.sendJson(requestChannel, { type: "leave", id });
  }

  private end(id: string, error?: unknown) {
    const exchange = this.exchanges.get(id);
    this.exchanges.delete(id);
    if (error === undefined) return exchange?.body?.close();
    exchange?.fail(error);
    exchange?.body?.error(error);
  }
}

/** In the words of a browser, by which callers know it. */
function lineBroken(): TypeError {
  return new TypeError("Failed to fetch");
}
