/*
 * Keeps the rules by which a partition's requests, documents and permissions are decided, and
 * hands out one session for each partition name. The setters store a rule, and those that affect
 * which requests must be held also call `changeRules`, which all sessions share. Request handling
 * then reads the stored rules from the session of the page that asks. Cookies and clearing go
 * through `PartitionStorage`, as they need a live page.
 */
import { isDeepStrictEqual } from "node:util";
import { fromPageUrl } from "#shared/url/scheme-url.ts";
import type {
  Cookie,
  DocumentListener,
  FetchRule,
  HeaderMap,
  IncomingResponse,
  OutgoingRequest,
  PermissionRequest,
  PermissionRule,
  PolicyRule,
  RequestRule,
  SchemeRequest,
  Session,
  Sessions,
  World,
  WorldOptions,
} from "../../contract.ts";
import { urlMatcher } from "../../url-matcher.ts";
import { PartitionStorage, type UnseenPage } from "./partition-storage.ts";
import { SessionWorlds } from "./session-worlds.ts";

type SchemeHandler = (request: SchemeRequest) => Response | Promise<Response>;

/**
 * `urls` are the patterns by which Chromium picks the requests to pause. As several sessions'
 * patterns apply together, `matches` tests again whether an address concerns this one.
 */
interface HeaderRule<Message> {
  urls: string[];
  matches(url: string): boolean;
  change(message: Message): HeaderMap | undefined;
}

interface DocumentRule {
  matches(url: string): boolean;
  mayCome(url: string): Promise<boolean>;
}

export class ChromiumSession implements Session {
  readonly cookies = {
    list: () => this.storage.access((page) => page.listCookies()),
    set: (cookie: Cookie) => this.storage.access((page) => page.setCookie(cookie)),
  };
  /**
   * The keys end in a colon, as `URL.protocol` does: the scheme "app" is kept as "app:".
   */
  readonly schemes = new Map<string, SchemeHandler>();
  readonly worlds = new SessionWorlds();
  beforeSend: HeaderRule<OutgoingRequest> | null = null;
  received: HeaderRule<IncomingResponse> | null = null;
  requestRule: RequestRule | null = null;
  fetchRule: FetchRule | null = null;
  policyRule: PolicyRule | null = null;
  private openPages = 0;
  private documentRule: DocumentRule | null = null;
  extensions: { id: string }[] = [];
  private decidePermission: PermissionRule | null = null;

  constructor(
    readonly partition: string,
    private readonly isOwn: boolean,
    readonly storage: PartitionStorage,
    private readonly changeRules: () => void,
  ) {}

  get isInMemory(): boolean {
    return !this.partition.startsWith("persist:");
  }

  handleScheme(scheme: string, handler: SchemeHandler) {
    this.schemes.set(`${scheme}:`, handler);
  }

  /** For what is no page of the program. Null for an address that nobody serves. */
  serve(pageUrl: string, isDocument: boolean): Promise<Response> | null {
    const url = fromPageUrl(pageUrl);
    const handler = this.schemes.get(new URL(url).protocol);
    if (!handler) return null;
    // With no page behind the request, it is a plain GET without headers or asker. A document
    // counts as framed here, never as a main frame.
    const request = {
      url,
      method: "GET",
      headers: new Headers(),
      isMainFrame: false,
      askerUrl: "",
    };
    return Promise.resolve(handler({ ...request, isDocument, isFramed: isDocument }));
  }

  onBeforeSendHeaders(urls: string[], change: (request: OutgoingRequest) => HeaderMap | undefined) {
    this.beforeSend = { urls, matches: urlMatcher(urls), change };
    this.changeRules();
  }

  onHeadersReceived(urls: string[], change: (response: IncomingResponse) => HeaderMap | undefined) {
    this.received = { urls, matches: urlMatcher(urls), change };
    this.changeRules();
  }

  onBeforeDocument(urls: string[], mayCome: (url: string) => Promise<boolean>) {
    // No `changeRules` is needed, because requests for documents are paused whether a rule is set
    // or not.
    this.documentRule = { matches: urlMatcher(urls), mayCome };
  }

  onBeforeRequest(decide: RequestRule | null, fetchRule: FetchRule | null = null) {
    // Read before `requestRule` changes, or the comparison below would find no difference.
    const wasHeld = this.holdsRequests;
    this.requestRule = decide;
    // The same comes again with each tab, and all that is fetched would wait while the windows learn it.
    const isNew = !isDeepStrictEqual(fetchRule, this.fetchRule);
    if (isNew) this.fetchRule = fetchRule;
    // Replacing one deciding function by another needs no new patterns, since the current function
    // is looked up for each request.
    if (this.holdsRequests !== wasHeld || isNew) this.changeRules();
  }

  /** A frame for one of its pages is made in a window, which may not know the rule yet. */
  meetWindow() {
    if (this.fetchRule) this.changeRules();
  }

  /** Then all requests of the program wait, those of other sessions too. */
  get holdsRequests(): boolean {
    return this.requestRule !== null && this.openPages > 0;
  }

  /**
   * Call it with 1 when a page opens and with -1 when it goes. With a request rule set, going from
   * 0 to 1 pages starts the holding and calls `changeRules`; going from 1 to 2 changes nothing.
   */
  countPage(change: 1 | -1) {
    const wasHeld = this.holdsRequests;
    this.openPages += change;
    if (this.holdsRequests !== wasHeld) this.changeRules();
  }

  async mayOpen(url: string): Promise<boolean> {
    // Without a rule, or for an address that it doesn't match, the document may open at once.
    return !this.documentRule?.matches(url) || this.documentRule.mayCome(url);
  }

  onDocumentPolicy(rule: PolicyRule | null) {
    // It is read anew for each document, so it holds from the next one on.
    this.policyRule = rule;
  }

  onPermissionRequest(decide: PermissionRule) {
    this.decidePermission = decide;
  }

  /** Sites that the program's own pages open or embed share their session, but not their rights. */
  async allows(request: PermissionRequest, isOwnPage: boolean): Promise<boolean> {
    // Both must be true to skip the rule. Everyone else is refused as long as no rule has been
    // set.
    return (this.isOwn && isOwnPage) || ((await this.decidePermission?.(request)) ?? false);
  }

  onDocument(listener: DocumentListener | null) {
    this.worlds.setListener(listener);
  }

  openWorld(options: WorldOptions): World {
    return this.worlds.open(options);
  }

  clearStorageData(): Promise<void> {
    return this.storage.access((page) => page.clearStorage());
  }
}

export class ChromiumSessions implements Sessions {
  readonly default: ChromiumSession;
  private readonly partitions = new Map<string, ChromiumSession>();

  constructor(
    private readonly changeRules: () => void,
    private readonly openUnseen: (partition: string) => UnseenPage,
  ) {
    // `open` also enters it in the map, so `fromPartition("persist:program")` gives this same
    // session, with `isOwn` still true.
    this.default = this.open("persist:program", true);
  }

  get all(): ChromiumSession[] {
    return [...this.partitions.values()];
  }

  fromPartition(name: string): ChromiumSession {
    // The same name must give the same session, as rules and the count of pages live in it.
    return this.partitions.get(name) ?? this.open(name, false);
  }

  /** Every scheme that pages can name is standard and secure, and can be fetched and streamed. */
  declareSchemes() {}

  private open(partition: string, isOwn: boolean): ChromiumSession {
    // Nothing opens here; the function runs when storage is needed and the partition has no page.
    const storage = new PartitionStorage(() => this.openUnseen(partition));
    const session = new ChromiumSession(partition, isOwn, storage, this.changeRules);
    this.partitions.set(partition, session);
    return session;
  }
}
