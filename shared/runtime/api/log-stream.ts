/*
 * Cuts a streamed response into blocks at blank lines, parses the data line of each and hands the
 * records on until the stream ends, fails or is closed.
 */
import { attempt } from "../../attempt.ts";

export interface AppLogLine {
  timestamp: number;
  message: string;
  stream: "stdout" | "stderr";
}

export type OnLogRecord = (record: AppLogLine) => void;

export interface LogStream {
  /** Nothing is called after this. */
  close(): void;
}

/** Follows a log that comes as server-sent events. A failure ends it as its end does. */
export function followLog(
  open: (signal: AbortSignal) => Promise<Response>,
  onRecord: OnLogRecord,
  onEnd?: () => void,
): LogStream {
  const request = new AbortController();
  const { signal } = request;
  const read = async () => {
    for await (const block of blocksOf(await open(signal))) {
      // Checked for each block, as several can come out of one chunk and the caller may close
      // between them.
      if (signal.aborted || block.startsWith("event: done")) return;
      const [, data] = /^data: (.+)$/m.exec(block) ?? [];
      const record = data ? attempt(() => JSON.parse(data)) : undefined;
      if (record !== undefined) onRecord(record);
    }
  };
  // After `close` the signal is already aborted, so `onEnd` isn't called then.
  const end = () => {
    if (signal.aborted) return;
    request.abort();
    onEnd?.();
  };
  read().then(end, end);
  return { close: () => request.abort() };
}

async function* blocksOf({ body }: Response): AsyncGenerator<string> {
  if (!body) return;
  const reader = body.pipeThrough(new TextDecoderStream()).getReader();
  let unfinished = "";
  for (let chunk = await reader.read(); !chunk.done; chunk = await reader.read()) {
    const blocks = (unfinished + chunk.value).split("\n\n");
    // The last piece may be cut off in mid-block, so it waits for the next chunk.
    unfinished = blocks.pop() ?? "";
    yield* blocks;
  }
}
