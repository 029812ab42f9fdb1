import type { System } from "../contract.ts";
import { Noted } from "./noted.ts";

export class MemorySystem extends Noted implements System {
  private readonly shortcuts = new Set<string>();

  async openExternal() {}

  async openPath(): Promise<string> {
    return "";
  }

  showItemInFolder() {}
  writeClipboard() {}
  notify() {}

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

  registerShortcut(accelerator: string): boolean {
    const isNew = !this.shortcuts.has(accelerator);
    this.shortcuts.add(accelerator);
    return isNew;
  }

  unregisterShortcut(accelerator: string) {
    this.shortcuts.delete(accelerator);
  }
}
