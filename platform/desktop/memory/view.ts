import type { PageOptions, Rect, View } from "../contract.ts";
import { isSameRect } from "../rects.ts";
import type { Memory } from "./host.ts";
import { NotedEmitter } from "./noted.ts";
import { MemoryPage } from "./page.ts";
import type { MemoryWindow } from "./window.ts";

export class MemoryView extends NotedEmitter<{ "bounds-changed": [] }> implements View {
  readonly page: MemoryPage;
  private bounds: Rect = { x: 0, y: 0, width: 0, height: 0 };

  constructor(memory: Memory, window: MemoryWindow, options: PageOptions) {
    super(memory.calls);
    this.page = new MemoryPage(memory, options, {
      window,
      getSize: () => this.bounds,
      close: () => this.page.fire("destroyed"),
    });
    this.page.follow("destroyed", () => {
      this.isGone = true;
      this.page.place.window.content.remove(this);
    });
  }

  setBounds(rect: Rect) {
    if (isSameRect(rect, this.bounds)) return;
    this.bounds = { ...rect };
    this.fire("bounds-changed");
  }

  getBounds(): Rect {
    return { ...this.bounds };
  }

  setVisible() {}
  setBackgroundColor() {}
  setCornerRadius() {}
  setClip() {}
  setTakesPointer() {}
}
