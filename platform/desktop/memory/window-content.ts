import type { WindowContent } from "../contract.ts";
import type { Memory } from "./host.ts";
import { Noted } from "./noted.ts";
import type { MemoryView } from "./view.ts";
import type { MemoryWindow } from "./window.ts";

export class MemoryContent extends Noted implements WindowContent {
  readonly children: MemoryView[] = [];

  constructor(
    private readonly memory: Memory,
    private readonly window: MemoryWindow,
  ) {
    super(memory.calls);
  }

  add(view: MemoryView) {
    const { place } = view.page;
    if (place.window !== this.window) {
      place.window.content.remove(view);
      place.window = this.window;
    }
    this.#takeOut(view);
    this.children.push(view);
  }

  remove(view: MemoryView) {
    this.#takeOut(view);
    this.memory.focus.leavePage(this.window, view.page);
  }

  #takeOut(view: MemoryView) {
    const index = this.children.indexOf(view);
    if (index >= 0) this.children.splice(index, 1);
  }
}
