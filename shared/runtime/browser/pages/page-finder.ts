import type { BrowserBridge, FindRequest } from "../../../types/browser-bridge.ts";
import type { FindDriver } from "../../workspace/find/find-bar-store.ts";

/** Searches a web page. What it finds comes as an event of the page. */
export class PageFinder implements FindDriver {
  private text = "";
  private isSearching = false;
  /** A large page takes longer than the next letter: of all that is typed meanwhile only the last text is searched for. */
  private waiting: FindRequest["options"][] = [];

  constructor(
    private readonly bridge: Pick<BrowserBridge, "executeFind" | "stopFind">,
    private readonly tabId: string,
  ) {}

  setQuery(text: string) {
    this.text = text;
    this.waiting = [];
    this.find();
  }

  next() {
    this.find({ findNext: true, forward: true });
  }

  prev() {
    this.find({ findNext: true, forward: false });
  }

  /** Also called when nothing was searched, perhaps in a page that is not open. */
  stop() {
    if (!this.text) return;
    this.text = "";
    this.waiting = [];
    this.bridge.stopFind({ tabId: this.tabId }).catch(() => {});
  }

  private async find(options?: FindRequest["options"]) {
    this.waiting.push(options);
    if (this.isSearching) return;
    this.isSearching = true;
    while (this.waiting.length > 0) {
      const { tabId, text } = this;
      await this.bridge.executeFind({ tabId, text, options: this.waiting.shift() }).catch(() => {});
    }
    this.isSearching = false;
  }
}
