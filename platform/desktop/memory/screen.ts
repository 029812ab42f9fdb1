import type { Rect, Screen } from "../contract.ts";
import { displayMatching } from "../rects.ts";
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
    return displayMatching(this.memory.displays, { x: 0, y: 0, width: 1, height: 1 });
  }

  displayMatching(rect: Rect) {
    return displayMatching(this.memory.displays, rect);
  }
}
