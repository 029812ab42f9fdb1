import type { PageDocument, WebContents } from "../../desktop/contract.ts";
import { frameNumberOf } from "./frame-numbers.ts";

/** What the pages of a partition show. */
export class OpenDocuments {
  private readonly all = new Set<PageDocument>();

  add(document: PageDocument) {
    this.all.add(document);
  }

  remove(document: PageDocument) {
    this.all.delete(document);
  }

  /** That of the page itself comes first. */
  of(page: WebContents | null): PageDocument[] {
    const found = [...this.all].filter((document) => document.page === page);
    return found.sort((one, other) => frameNumberOf(one) - frameNumberOf(other));
  }
}
