import type { ChromeTab, RuntimeTabs } from "../contract.ts";
import { log } from "./logger.ts";
import type { OpenDocuments } from "./open-documents.ts";
import type { RunningExtension } from "./running-extension.ts";

/** Whoever the user calls in a tab may act there until it shows another site. */
export class TabGrants {
  constructor(
    private readonly tabs: RuntimeTabs,
    private readonly documents: OpenDocuments,
  ) {}

  /** What the extension has for such a page runs at once, unless it was let in before. */
  async grant(extension: RunningExtension, { id, url }: ChromeTab) {
    const { sites } = extension;
    extension.noteCall();
    const wasOpen = sites.isOpen(url, id);
    sites.invoke(id, url);
    if (wasOpen) return;
    try {
      for (const document of this.documents.of(this.tabs.pageOf(id))) {
        await extension.runScripts(document, "begun", id);
        await extension.runScripts(document, "parsed", id);
      }
    } catch (error) {
      // The tab has gone on meanwhile.
      log({ level: "info", source: extension.source.name, message: (error as Error).message });
    }
  }
}
