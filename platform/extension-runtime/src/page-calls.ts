import type { RuntimeTabs } from "../contract.ts";
import type { OpenDocuments } from "./open-documents.ts";
import type { RunningExtension } from "./running-extension.ts";

const usualQuality = 92;

interface PictureOptions {
  format?: string;
  quality?: number;
}

/** What `chrome.tabs` tells of a page itself. */
export class PageCalls {
  constructor(
    private readonly tabs: RuntimeTabs,
    private readonly documents: OpenDocuments,
  ) {}

  /** A picture of the page that the user looks at, in an address that holds it. */
  async captureVisibleTab(extension: RunningExtension, values: unknown[]): Promise<string> {
    const tab = this.tabs.active();
    const page = tab && this.tabs.pageOf(tab.id);
    if (!page) throw new Error("No web page is open");
    const check = () => {
      const { url = "" } = this.tabs.of(page) ?? {};
      if (extension.sites.mayPicture(url, tab.id)) return;
      throw new Error("Cannot capture the page. The extension may not reach its site.");
    };
    check();
    // The number of a window may come first.
    const { format, quality = usualQuality } = (values.at(-1) ?? {}) as PictureOptions;
    const image = await page.capturePage();
    // It may have gone on to another site meanwhile.
    check();
    const [type, bytes] =
      format === "png" ? ["png", image.toPNG()] : ["jpeg", image.toJPEG(quality)];
    return `data:image/${type};base64,${Buffer.from(bytes).toString("base64")}`;
  }

  /** As the page names it. */
  async detectLanguage([tabId]: unknown[]): Promise<string> {
    const id = typeof tabId === "number" ? tabId : this.tabs.active()?.id;
    const [own] = id === undefined ? [] : this.documents.of(this.tabs.pageOf(id));
    const language = await own?.run("document.documentElement.lang");
    return /^[a-z]+/i.exec(String(language ?? ""))?.[0].toLowerCase() ?? "und";
  }
}
