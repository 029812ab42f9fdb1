import { STATUS_CODES } from "node:http";
import { toPageUrl } from "#shared/url/scheme-url.ts";
import type { LoadError, PageHistory } from "../contract.ts";
import { abortedLoad, checkAddress, sourceScheme } from "../load-error.ts";
import type { MemoryPage } from "./page.ts";
import { fetchDocument, type MemorySession } from "./session.ts";

/** The addresses that a page has shown, and the one that it loads. */
export class PageLoads {
  isRunning = false;
  private visited: string[] = [];
  private position = -1;
  /** The place among the visited addresses that is loaded again; null for a new address. */
  private revisited: number | null = null;
  private lastLoad = 0;
  private loadingUrl = "";
  private endWait: (error: LoadError) => void = () => {};

  constructor(
    private readonly page: MemoryPage,
    private readonly session: MemorySession,
  ) {}

  get url(): string {
    return this.visited[this.position] ?? "";
  }

  get history(): PageHistory {
    return { addresses: [...this.visited], position: this.position };
  }

  restore({ addresses, position }: PageHistory): Promise<void> {
    this.visited = [...addresses];
    return this.load(addresses[position] ?? "", position);
  }

  canMove(steps: -1 | 1): boolean {
    return this.visited[this.position + steps] !== undefined;
  }

  /** Events tell how it went. */
  move(steps: -1 | 0 | 1) {
    const url = this.visited[this.position + steps];
    if (url) this.load(url, this.position + steps).catch(() => {});
  }

  async load(url: string, revisited: number | null = null): Promise<void> {
    this.abort();
    const isSource = revisited !== null && /^view-source:https?:/.test(url);
    const source = isSource ? url.slice(sourceScheme.length) : url;
    checkAddress(toPageUrl(source));
    const [address, part] = url.split("#");
    if (part !== undefined && revisited === null && address === this.url.split("#")[0]) {
      this.page.fire("did-start-navigation", { isMainFrame: true, isSameDocument: true });
      return this.page.fire("did-navigate-in-page", url, true);
    }
    const thisLoad = ++this.lastLoad;
    this.revisited = revisited;
    this.loadingUrl = url;
    this.page.fire("did-start-loading");
    this.page.fire("did-start-navigation", { isMainFrame: true, isSameDocument: false });

    const aborted = new Promise<LoadError>((resolve) => {
      this.endWait = resolve;
    });
    const answer = fetchDocument(source, this.session, this.page).catch(
      (error: LoadError) => error,
    );
    const document = await Promise.race([answer, aborted]);
    if (thisLoad !== this.lastLoad) throw abortedLoad();
    if (document instanceof Error) {
      // The page shows an error in its place.
      this.commit(url);
      this.fail(document);
      throw document;
    }
    const { status } = document;
    this.page.fire("did-navigate", url, status, STATUS_CODES[status] ?? "");
    if (document.title !== undefined) this.page.fire("page-title-updated", document.title);
    this.page.fire("dom-ready");
    this.page.fire("did-finish-load");
    this.page.fire("did-stop-loading");
  }

  abort() {
    if (!this.isRunning) return;
    this.lastLoad++;
    this.fail(abortedLoad());
    this.endWait(abortedLoad());
  }

  /** The page shows this address from now on. */
  commit(url: string) {
    this.position = this.revisited ?? this.position + 1;
    if (this.revisited === null) this.visited.length = this.position;
    this.visited[this.position] = url;
    this.revisited = null;
  }

  private fail({ errno, code }: LoadError) {
    this.revisited = null;
    this.page.fire("did-fail-load", errno, code, this.loadingUrl, true);
    this.page.fire("did-stop-loading");
  }
}
