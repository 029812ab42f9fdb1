import type { BrowserBridge } from "../../../types/browser-bridge.ts";
import type { FindDriver } from "../../workspace/find/find-bar-store.ts";

/** Searches a web page. What it finds comes as an event of the page. */
export class PageFinder implements FindDriver {
  private text = "";

  constructor(
    private readonly bridge: Pick<BrowserBridge, "executeFind" | "stopFind">,
    private readonly tabId: string,
  ) {}

  setQuery(text: string) {
    this.text = text;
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
    this.bridge.stopFind({ tabId: this.tabId }).catch(() => {});
  }

  private find(options?: { findNext: boolean; forward: boolean }) {
    const { tabId, text } = this;
    this.bridge.executeFind({ tabId, text, options }).catch(() => {});
  }
}
