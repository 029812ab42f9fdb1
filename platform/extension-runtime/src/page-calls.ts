import type { RuntimeTabs } from "../contract.ts";
import type { OpenDocuments } from "./open-documents.ts";
import type { RunningExtension } from "./running-extension.ts";

const usualQuality = 92;

/** Of a text, to tell its language. */
const longestSample = 5000;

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

  /** As the page names it, or else as it is written. */
  async detectLanguage([tabId]: unknown[]): Promise<string> {
    const id = typeof tabId === "number" ? tabId : this.tabs.active()?.id;
    const [own] = id === undefined ? [] : this.documents.of(this.tabs.pageOf(id));
    const language = await own?.run("document.documentElement.lang");
    const named = /^[a-z]+/i.exec(String(language ?? ""))?.[0].toLowerCase();
    if (named) return named;
    const text = await own?.run(`document.body?.innerText.slice(0, ${longestSample})`);
    const { isReliable, languages } = await languagesOf(String(text ?? ""));
    return (isReliable && languages[0]?.language) || "und";
  }
}

/** `chrome.i18n.detectLanguage`. Its tables come with the first question. */
export async function languagesOf(text: string) {
  const { eld } = await import("eld/extrasmall");
  const found = eld.detect(text.slice(0, longestSample));
  const languages = found.language ? [{ language: found.language, percentage: 100 }] : [];
  return { isReliable: found.isReliable(), languages };
}
