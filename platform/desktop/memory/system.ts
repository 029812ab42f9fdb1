import { EventEmitter } from "node:events";
import type { System } from "../contract.ts";
import { Noted } from "./noted.ts";

export class MemorySystem extends Noted implements System {
  private readonly shortcuts = new Set<string>();
  /** A test presses keys by `emit`. */
  readonly keyHook = {
    uIOhook: Object.assign(new EventEmitter(), { start() {}, stop() {} }),
    UiohookKey: { MetaRight: 1, CtrlRight: 2, Escape: 3 },
  };

  async openExternal() {}

  async openPath(): Promise<string> {
    return "";
  }

  showItemInFolder() {}
  writeClipboard() {}

  notify() {
    return () => {};
  }

  memory() {
    return { totalKb: 16_000_000, freeKb: 8_000_000 };
  }

  async printToPdf(): Promise<Uint8Array> {
    return new TextEncoder().encode("%PDF-1.4\n%%EOF\n");
  }

  preference() {
    return null;
  }

  showEmojiPanel() {}

  async registerShortcut(accelerator: string): Promise<boolean> {
    const isNew = !this.shortcuts.has(accelerator);
    this.shortcuts.add(accelerator);
    return isNew;
  }

  unregisterShortcut(accelerator: string) {
    this.shortcuts.delete(accelerator);
  }
}
