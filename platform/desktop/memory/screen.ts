import type { FloatingPicture, PictureOptions, Rect, Screen } from "../contract.ts";
import { displayMatching, primaryDisplay } from "../rects.ts";
import type { Memory } from "./host.ts";
import { Noted, NotedEmitter } from "./noted.ts";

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

  async readPointer() {
    return this.memory.cursor;
  }

  async readRest() {
    return this.memory.rest;
  }

  createPicture(options: PictureOptions) {
    return new MemoryPicture(this.memory, options);
  }

  primaryDisplay() {
    return primaryDisplay(this.memory.displays);
  }

  displayMatching(rect: Rect) {
    return displayMatching(this.memory.displays, rect);
  }
}

class MemoryPicture extends Noted implements FloatingPicture {
  constructor(
    memory: Memory,
    readonly options: PictureOptions,
  ) {
    super(memory.calls);
  }

  fill() {}
  setPosition() {}
  setVisible() {}
  close() {}
}
