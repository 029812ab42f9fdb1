/*
 * Holds the scripts and the document listener of a session, and passes changes on to the pages
 * registered in `pages`. A world made by `open` keeps a reference to its `SessionWorlds` and
 * reaches the same set of pages through it. Closing a world first takes its scripts back from
 * those pages, then removes it from the map.
 */
import type {
  DocumentListener,
  PageDocument,
  World,
  WorldOptions,
  WorldPlace,
} from "../../contract.ts";
import type { PageDocuments } from "../pages/page-documents.ts";

/** The worlds that the program has in the pages of a session, and who hears of their documents. */
export class SessionWorlds {
  readonly pages = new Set<PageDocuments>();
  readonly worlds = new Map<string, SessionWorld>();
  listener: DocumentListener | null = null;

  /** A session without either costs its pages nothing. */
  get isUsed(): boolean {
    return this.listener !== null || this.worlds.size > 0;
  }

  setListener(listener: DocumentListener | null) {
    this.listener = listener;
    for (const page of this.pages) {
      page.tellShown();
      page.begin();
    }
  }

  open(options: WorldOptions): World {
    const world = new SessionWorld(this, options);
    this.worlds.set(options.name, world);
    for (const page of this.pages) page.begin();
    return world;
  }
}

export class SessionWorld implements World {
  startScript: string | null = null;
  siteScript: string | null = null;
  private isClosed = false;

  constructor(
    private readonly session: SessionWorlds,
    readonly options: WorldOptions,
  ) {}

  /** In a document that has the world already, it does nothing. */
  get firstScript(): string {
    // The mark is set before the script runs, so one that throws isn't started twice. The line
    // break keeps a script that ends in a line comment from swallowing the closing brace.
    return `if (!globalThis.hasBegun) { globalThis.hasBegun = true; ${this.options.script}\n}`;
  }

  setStartScript(source: string | null) {
    if (source === this.startScript || this.isClosed) return;
    this.startScript = source;
    for (const page of this.session.pages) page.changeStartScript(this);
  }

  setSiteScript(source: string | null) {
    if (source === this.siteScript || this.isClosed) return;
    this.siteScript = source;
    for (const page of this.session.pages) page.changeSiteScript(this);
  }

  async enter(document: PageDocument): Promise<WorldPlace> {
    for (const page of this.session.pages) {
      // Only the page that holds the document can enter it, so the loop ends at the first match.
      if (page.page === document.page) return page.enter(this, document);
    }
    throw new Error("The page has gone.");
  }

  close() {
    // Both must come before `isClosed` is set, since the setters ignore whatever comes after it.
    this.setStartScript(null);
    this.setSiteScript(null);
    this.isClosed = true;
    this.session.worlds.delete(this.options.name);
  }
}
