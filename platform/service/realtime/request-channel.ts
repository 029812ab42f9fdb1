import { z } from "zod";
import { type RequestChannelMessage, requestChannel } from "#shared/types/realtime.ts";
import type { MuxPage } from "./tool-channel.ts";

/** Replies and the logs of apps stream for as long as they are read. */
const streamedPath = /^\/(chat|apps\/[^/]+\/(logs|deploy-jobs))\//;

const pageMessage = z.discriminatedUnion("type", [
  z.object({
    type: z.literal("ask"),
    id: z.string(),
    method: z.string(),
    path: z.string(),
    headers: z.record(z.string(), z.string()),
    body: z.string().optional(),
  }),
  z.object({ type: z.literal("leave"), id: z.string() }),
]);

type Question = Extract<z.infer<typeof pageMessage>, { type: "ask" }>;

/**
 * Answers requests that come on a page's socket. A browser has few connections for ordinary ones, and
 * running replies would take them all.
 */
export class RequestChannel {
  /** What ends the answers that each page still reads, by the ids of their requests. */
  private readonly open = new Map<MuxPage, Map<string, AbortController>>();

  constructor(private readonly answer: (request: Request, page: MuxPage) => Promise<Response>) {}

  receive(page: MuxPage, frame: unknown) {
    const { data: message } = pageMessage.safeParse(frame);
    if (message?.type === "ask") void this.carry(page, message);
    else if (message) this.open.get(page)?.get(message.id)?.abort();
  }

  /** Its socket has closed. */
  remove(page: MuxPage) {
    for (const reading of this.open.get(page)?.values() ?? []) reading.abort();
    this.open.delete(page);
  }

  private async carry(page: MuxPage, { id, path, ...init }: Question) {
    const send = (message: RequestChannelMessage) => page.send(requestChannel, message);
    const reading = new AbortController();
    const readings = this.open.get(page) ?? new Map();
    this.open.set(page, readings.set(id, reading));
    try {
      const request = new Request(`http://service${path}`, init);
      // An address can lead back out of its own beginning.
      if (!streamedPath.test(new URL(request.url).pathname)) throw new Error(`No stream: ${path}`);
      request.headers.delete("Host");
      const { status, body } = await this.answer(request, page);
      await send({ type: "answer", id, status });
      const texts = body?.pipeThrough(new TextDecoderStream(), { signal: reading.signal });
      for await (const text of texts ?? []) await send({ type: "text", id, text });
      await send({ type: "end", id });
    } catch {
      if (!reading.signal.aborted) void send({ type: "cut", id });
    } finally {
      readings.delete(id);
    }
  }
}
