import type {
  Cookie,
  HeaderMap,
  IncomingResponse,
  OutgoingRequest,
  PermissionRequest,
  SchemeRequest,
  Session,
  Sessions,
} from "../contract.ts";
import { urlMatcher } from "../url-matcher.ts";

type SchemeHandler = (request: SchemeRequest) => Response | Promise<Response>;

interface HeaderRule<Message> {
  urls: string[];
  matches(url: string): boolean;
  change(message: Message): HeaderMap | undefined;
}

interface DocumentRule {
  matches(url: string): boolean;
  mayCome(url: string): Promise<boolean>;
}

/** What only a live page can do for the storage that it shares with others. */
export interface StorageAccess {
  setCookie(cookie: Cookie): Promise<void>;
  clearStorage(): Promise<void>;
}

export class ChromiumSession implements Session {
  readonly cookies = { set: (cookie: Cookie) => this.setCookie(cookie) };
  readonly schemes = new Map<string, SchemeHandler>();
  beforeSend: HeaderRule<OutgoingRequest> | null = null;
  received: HeaderRule<IncomingResponse> | null = null;
  private documentRule: DocumentRule | null = null;
  extensions: { id: string }[] = [];
  private decidePermission: ((request: PermissionRequest) => boolean) | null = null;
  private readonly pages = new Set<StorageAccess>();
  /** What waits for the next page, because no page of this session is open. */
  private waiting: ((page: StorageAccess) => Promise<void>)[] = [];

  constructor(
    readonly partition: string,
    private readonly isOwn: boolean,
    private readonly changeRules: () => void,
  ) {}

  handleScheme(scheme: string, handler: SchemeHandler) {
    this.schemes.set(`${scheme}:`, handler);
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
    this.documentRule = { matches: urlMatcher(urls), mayCome };
  }

  async mayOpen(url: string): Promise<boolean> {
    return !this.documentRule?.matches(url) || this.documentRule.mayCome(url);
  }

  onPermissionRequest(decide: (request: PermissionRequest) => boolean) {
    this.decidePermission = decide;
  }

  /** Sites that the program's own pages open or embed share their session, but not their rights. */
  allows(request: PermissionRequest, isOwnPage: boolean): boolean {
    return (this.isOwn && isOwnPage) || !!this.decidePermission?.(request);
  }

  clearStorageData(): Promise<void> {
    return this.access((page) => page.clearStorage());
  }

  onServiceWorkerStatus() {}

  /** Resolves when the page may load, with everything done that has waited for it. */
  async join(page: StorageAccess) {
    const { waiting } = this;
    this.waiting = [];
    for (const run of waiting) {
      // Who asked for it has had an answer by now, and the page must open all the same.
      await run(page).catch(({ message }: Error) => console.error(message));
    }
    this.pages.add(page);
  }

  leave(page: StorageAccess) {
    this.pages.delete(page);
  }

  private setCookie(cookie: Cookie): Promise<void> {
    return this.access((page) => page.setCookie(cookie));
  }

  private async access(run: (page: StorageAccess) => Promise<void>) {
    const [page] = this.pages;
    if (page) await run(page);
    else this.waiting.push(run);
  }
}

export class ChromiumSessions implements Sessions {
  readonly default: ChromiumSession;
  private readonly partitions = new Map<string, ChromiumSession>();

  constructor(private readonly changeRules: () => void) {
    this.default = new ChromiumSession("persist:program", true, changeRules);
  }

  get all(): ChromiumSession[] {
    return [this.default, ...this.partitions.values()];
  }

  fromPartition(name: string): ChromiumSession {
    const session = this.partitions.get(name) ?? new ChromiumSession(name, false, this.changeRules);
    this.partitions.set(name, session);
    return session;
  }

  /** Every scheme that pages can name is standard and secure, and can be fetched and streamed. */
  declareSchemes() {}
}
