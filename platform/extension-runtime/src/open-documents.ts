import type { PageDocument, WebContents } from "../../desktop/contract.ts";
import { frameNumberOf } from "./frame-numbers.ts";

/** What the pages of a partition show. */
export class OpenDocuments {
  private readonly all = new Set<PageDocument>();
  private readonly parsed = new WeakSet<PageDocument>();

  add(document: PageDocument) {
    this.all.add(document);
  }

  noteParsed(document: PageDocument) {
    this.parsed.add(document);
  }

  /** Each with whether it is whole by now. */
  list(): { document: PageDocument; isParsed: boolean }[] {
    return Array.from(this.all, (document) => ({ document, isParsed: this.parsed.has(document) }));
  }

  remove(document: PageDocument) {
    this.all.delete(document);
  }

  /** In whose frame it lies. */
  around({ page, parentFrameId }: PageDocument): PageDocument | undefined {
    return [...this.all].find((one) => one.page === page && one.frameId === parentFrameId);
  }

  /** Of an empty document that of the one around it, unless it belongs to another site. */
  siteUrlOf(document: PageDocument): string {
    const { url, origin } = document;
    if (!/^(about|blob|data):/.test(url)) return url;
    const around = this.around(document);
    const siteUrl = around ? this.siteUrlOf(around) : url;
    return origin && URL.parse(siteUrl)?.origin !== origin ? `${origin}/` : siteUrl;
  }

  /** The document of the page itself comes first. */
  of(page: WebContents | null): PageDocument[] {
    const found = [...this.all].filter((document) => document.page === page);
    return found.sort((one, other) => frameNumberOf(one) - frameNumberOf(other));
  }
}
