import { toPageUrl } from "../../../shared/url/scheme-url.ts";
import type { PageDocument } from "../../desktop/contract.ts";
import type { RuntimeTabs } from "../contract.ts";
import { frameNumberOf } from "./frame-numbers.ts";
import type { OpenDocuments } from "./open-documents.ts";
import type { RunningExtension } from "./running-extension.ts";

const events = {
  begun: ["onBeforeNavigate", "onCommitted"],
  parsed: ["onDOMContentLoaded"],
  loaded: ["onCompleted"],
  movedOn: ["onHistoryStateUpdated"],
  movedWithin: ["onReferenceFragmentUpdated"],
};

/** `chrome.webNavigation`. */
export class TabFrames {
  constructor(
    private readonly tabs: RuntimeTabs,
    private readonly documents: OpenDocuments,
  ) {}

  tell(
    extension: RunningExtension,
    document: PageDocument,
    stage: keyof typeof events,
    tabId: number,
  ) {
    if (!extension.has("webNavigation")) return;
    const details = { tabId, ...this.describe(document), timeStamp: Date.now() };
    for (const event of events[stage]) extension.tell(`webNavigation.${event}`, [details]);
  }

  call(_extension: RunningExtension, method: string, input: unknown): unknown {
    const { tabId, frameId } = input as { tabId: number; frameId?: number };
    const frames = this.documents.of(this.tabs.pageOf(tabId)).map((one) => this.describe(one));
    if (method === "getAllFrames") return frames;
    if (method === "getFrame") return frames.find((one) => one.frameId === frameId) ?? null;
    throw new Error(`chrome.webNavigation.${method} is not available`);
  }

  private describe(document: PageDocument) {
    const url = toPageUrl(document.url);
    const around = this.documents.around(document);
    const parentFrameId = around ? frameNumberOf(around) : -1;
    return { frameId: frameNumberOf(document), parentFrameId, url, documentId: document.frameId };
  }
}
