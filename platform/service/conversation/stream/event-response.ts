import type { Context } from "hono";
import { streamStillActiveText } from "#shared/types/chat.ts";
import type { TimerClock } from "../../contract.ts";
import type { ServiceEnv } from "../../env.ts";
import type { Spaces } from "../../spaces/spaces.ts";
import { EventLine, type Reading } from "./event-line.ts";
import { frameText } from "./event-log.ts";

/** A turn to read, or why there is none: the message waits, or its events are no longer kept. */
export type StreamAnswer = Reading | "waiting" | "over";

const headers = { "Content-Type": "text/event-stream", "Cache-Control": "no-store" };

export function eventResponse(
  c: Context<ServiceEnv>,
  answer: StreamAnswer,
  clock: TimerClock,
  spaces: Pick<Spaces, "onLoss">,
): Response {
  if (answer === "over") return c.body(frameText("done", {}), 200, headers);
  if (answer === "waiting") {
    return c.body(frameText("error", streamStillActiveText), 200, headers);
  }

  const line = new EventLine(answer, clock, spaces);
  const chunks = line.chunks();
  const encoder = new TextEncoder();
  let isCancelled = false;
  const source: UnderlyingDefaultSource<Uint8Array> = {
    async pull(controller) {
      const { done, value } = await chunks.next();
      if (isCancelled) return;
      if (!done) return controller.enqueue(encoder.encode(value));
      const socket = c.env?.outgoing.socket;
      // What was written before still arrives; the mark that ends a body never does.
      if (!line.isCut) controller.close();
      else if (socket) setImmediate(() => socket.end());
      else controller.error(new Error("The line was cut"));
    },
    async cancel() {
      isCancelled = true;
      line.close();
      await chunks.return();
    },
  };
  // Without a queue nothing is read ahead, so an answer that is never sent holds on to nothing.
  const body = new ReadableStream(source, { highWaterMark: 0 });
  return c.body(body, 200, { ...headers, "Transfer-Encoding": "chunked" });
}
