import type { System } from "../../desktop/contract.ts";
import type { BackgroundPage } from "./background-page.ts";
import type { RunningExtension } from "./running-extension.ts";

/** `chrome.offscreen`: a page that nobody sees, for what a worker can't do. An extension has one at most. */
export class OffscreenPages {
  constructor(
    private readonly background: BackgroundPage,
    private readonly system: System,
  ) {}

  async call(extension: RunningExtension, method: string, input?: unknown): Promise<unknown> {
    const name = `offscreen ${extension.id}`;
    switch (method) {
      case "createDocument": {
        if (this.background.has(name)) {
          throw new Error("Only a single offscreen document may be created.");
        }
        const { pathname } = new URL((input as { url: string }).url, extension.baseUrl);
        const listens = extension.whenPageListens(pathname);
        await this.background.show(name, new URL(pathname, extension.baseUrl).href);
        return listens;
      }
      case "closeDocument":
        return this.background.remove(name);
      // Of such a page, since Chromium lets it copy nothing.
      case "copy":
        if (!extension.has("clipboardWrite")) break;
        return this.system.writeClipboard(String(input));
      case "hasDocument":
        return this.background.has(name);
    }
    throw new Error(`chrome.offscreen.${method} is not available`);
  }
}
