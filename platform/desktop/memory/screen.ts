import type { Rect, Screen } from "../contract.ts";
import { displayMatching, primaryDisplay } from "../rects.ts";
import type { Memory } from "./host.ts";
import { NotedEmitter } from "./noted.ts";

export class MemoryScreen
  extends NotedEmitter<{ "display-metrics-changed": [] }>
  implements Screen
{
  constructor(private readonly memory: Memory) {
    super(memory.calls);
  }

  cursorPoint() {
    return this.memory.cursor;
  }

  primaryDisplay() {
    return primaryDisplay(this.memory.displays);
  }

  displayMatching(rect: Rect) {
    return displayMatching(this.memory.displays, rect);
  }
}
