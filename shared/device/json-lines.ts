import type { Readable } from "node:stream";

/** Hands on each line of a stream that holds a record; others are left out. */
export function readJsonLines<Line extends object>(
  stream: Readable,
  onRecord: (record: Line) => void,
) {
  /** A long line comes in many chunks. */
  let begun: Buffer[] = [];
  stream.on("data", (chunk: Buffer) => {
    let from = 0;
    for (let end = chunk.indexOf("\n"); end >= 0; end = chunk.indexOf("\n", from)) {
      const record = parse(Buffer.concat([...begun, chunk.subarray(from, end)]).toString("utf8"));
      begun = [];
      from = end + 1;
      if (typeof record === "object" && record !== null) onRecord(record as Line);
    }
    if (from < chunk.length) begun.push(chunk.subarray(from));
  });
}

function parse(line: string): unknown {
  try {
    return JSON.parse(line);
  } catch {
    return null;
  }
}
