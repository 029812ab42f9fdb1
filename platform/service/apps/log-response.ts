import type { Context } from "hono";
import type { AppLogLine } from "#shared/types/app-preview.ts";
import type { ComputerLine } from "../computers/computer-line.ts";
import type { ServiceEnv } from "../env.ts";

/** A log may be silent for days. */
const silenceMs = 2 ** 31 - 1;

/** Lists of lines, each a record of its own, and a last one that says that there will be no more. */
export function logResponse(
  c: Context<ServiceEnv>,
  read: (signal: AbortSignal) => AsyncIterable<AppLogLine[]> | Iterable<AppLogLine[]>,
  /** For a log that goes on: calls back when the reader may not read it any more. */
  onLoss: (end: () => void) => () => void = () => () => {},
): Response {
  const reader = new AbortController();
  let isGone = false;
  const source: UnderlyingDefaultSource<string> = {
    async start(controller) {
      const stopWatching = onLoss(() => reader.abort());
      try {
        for await (const lines of read(reader.signal)) {
          const records = lines.map((line) => `data: ${JSON.stringify(line)}\n\n`);
          // Also without a line, so that the reader learns at once that there is a log.
          controller.enqueue(records.join("") || ":\n\n");
        }
      } catch {
        // The computer has gone, or the reader.
      } finally {
        stopWatching();
      }
      if (isGone) return;
      controller.enqueue("event: done\n\n");
      controller.close();
    },
    cancel() {
      isGone = true;
      reader.abort();
    },
  };
  return c.body(new ReadableStream(source).pipeThrough(new TextEncoderStream()), 200, {
    "Content-Type": "text/event-stream",
    "Cache-Control": "no-store",
  });
}

/** As its computer sends it. */
export async function* linesFrom(
  line: ComputerLine,
  params: { sourceId: string; follow: boolean },
  signal: AbortSignal,
): AsyncGenerator<AppLogLine[]> {
  for await (const piece of line.stream("apps.log", params, { timeoutMs: silenceMs, signal })) {
    yield JSON.parse(Buffer.from(piece.toString("latin1"), "base64").toString("utf8"));
  }
}
