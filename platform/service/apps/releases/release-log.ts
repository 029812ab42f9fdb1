import { EventEmitter, once } from "node:events";
import type { AppLogLine } from "#shared/types/app-preview.ts";
import type { Clock } from "../../contract.ts";

/** What a release that is under way has told so far. */
export class ReleaseLog {
  private readonly lines: AppLogLine[] = [];
  private isOver = false;
  private readonly events = new EventEmitter().setMaxListeners(0);

  constructor(private readonly clock: Clock) {}

  get text(): string {
    return this.lines
      .filter(({ stream }) => stream === "stdout")
      .map(({ message }) => message)
      .join("\n");
  }

  add(text: string, stream: AppLogLine["stream"] = "stdout") {
    this.lines.push(...linesOf(text, this.clock.now(), stream));
    this.events.emit("news");
  }

  end() {
    this.isOver = true;
    this.events.emit("news");
  }

  /** All lines, and new ones until the release ends. */
  async *follow(signal: AbortSignal): AsyncGenerator<AppLogLine[]> {
    for (let read = 0; ; ) {
      const news = this.lines.slice(read);
      read += news.length;
      yield news;
      while (this.lines.length === read) {
        if (this.isOver) return;
        await once(this.events, "news", { signal });
      }
    }
  }
}

export function linesOf(
  text: string,
  timestamp: number,
  stream: AppLogLine["stream"] = "stdout",
): AppLogLine[] {
  return text.split("\n").map((message) => ({ timestamp, message, stream }));
}
