/*
 * Reports the navigation of a tab's documents to extensions and answers their questions about its
 * frames. Events and answers share one description of a document, so an extension can match the
 * frame and document ids of one with the other. Nothing is stored here; each answer is worked out
 * from the documents open at that time.
 */
import { toPageUrl } from "../../../shared/url/scheme-url.ts";
import type { PageDocument } from "../../desktop/contract.ts";
import type { RuntimeTabs } from "../contract.ts";
import { documentIdOf, type FrameChoice, frameNumberOf, isChosen } from "./frame-numbers.ts";
import type { OpenDocuments } from "./open-documents.ts";
import type { RunningExtension } from "./running-extension.ts";

/**
 * Stages of a document and the events each one sends, in this order: a document that has begun
 * sends both onBeforeNavigate and onCommitted, with the same details and time.
 */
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
    const { tabId, ...choice } = input as FrameChoice & { tabId: number };
    const documents = this.documents.of(this.tabs.pageOf(tabId));
    if (method === "getAllFrames") return documents.map((one) => this.describe(one));
    if (method === "getFrame") {
      // The first document that fits the choice is taken, and null is the answer when none does.
      const found = documents.find((one) => isChosen(one, choice));
      return found ? this.describe(found) : null;
    }
    throw new Error(`chrome.webNavigation.${method} is not available`);
  }

  private describe(document: PageDocument) {
    const url = toPageUrl(document.url);
    const around = this.documents.around(document);
    // A document with none around it has -1 as its parent, which no frame uses as its number.
    const parentFrameId = around ? frameNumberOf(around) : -1;
    return {
      frameId: frameNumberOf(document),
      parentFrameId,
      url,
      documentId: documentIdOf(document),
    };
  }
}
