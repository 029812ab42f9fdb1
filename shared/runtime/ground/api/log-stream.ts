import { attempt } from "../../../attempt.ts";
import type { AppLogLine } from "../../../types/app-preview.ts";
import { failureText } from "./failure-text.ts";
import { expectOkResponse } from "./responses.ts";

export interface LogReader {
  /** Takes what has come at once. The first time it may be nothing, and only says that there is a log. */
  onLines(lines: AppLogLine[]): void;
  /** With the reason, when the log was refused or has broken off. */
  onEnd(failure: string | null): void;
}

export interface LogStream {
  /** Nothing is called after this. */
  close(): void;
}

/** Follows a log that comes as server-sent events. */
export function followLog(
  open: (options: RequestInit) => Promise<Response>,
  { onLines, onEnd }: LogReader,
): LogStream {
  const request = new AbortController();
  const { signal } = request;
  const read = async () => {
    // It may go on for days, so it is sent as a reply is.
    const response = await open({ signal, headers: { Accept: "text/event-stream" } });
    await expectOkResponse(response);
    for await (const blocks of blocksOf(response)) {
      if (signal.aborted) return;
      const end = blocks.findIndex((block) => block.startsWith("event: done"));
      onLines((end < 0 ? blocks : blocks.slice(0, end)).flatMap(lineOf));
      if (end >= 0) return;
    }
  };
  const end = (failure: string | null) => {
    if (signal.aborted) return;
    request.abort();
    onEnd(failure);
  };
  read().then(
    () => end(null),
    (error) => end(failureText(error)),
  );
  return { close: () => request.abort() };
}

function lineOf(block: string): AppLogLine[] {
  const [, data] = /^data: (.+)$/m.exec(block) ?? [];
  const line = data ? attempt(() => JSON.parse(data)) : undefined;
  return line === undefined ? [] : [line];
}

/** The blocks that are whole, as they come. */
async function* blocksOf({ body }: Response): AsyncGenerator<string[]> {
  if (!body) return;
  const reader = body.pipeThrough(new TextDecoderStream()).getReader();
  let unfinished = "";
  for (let chunk = await reader.read(); !chunk.done; chunk = await reader.read()) {
    const blocks = (unfinished + chunk.value).split("\n\n");
    unfinished = blocks.pop() ?? "";
    if (blocks.length > 0) yield blocks;
  }
}
