import { toPageUrl } from "#shared/url/scheme-url.ts";
import type {
  Cookie,
  PageDocument,
  PermissionRule,
  RequestRule,
  SchemeRequest,
  Session,
  Sessions,
  StoredCookie,
  WebContents,
  World,
} from "../contract.ts";
import { loadError } from "../load-error.ts";
import { urlMatcher } from "../url-matcher.ts";
import { type Call, Noted } from "./noted.ts";

type SchemeHandler = (request: SchemeRequest) => Response | Promise<Response>;

export class MemorySession extends Noted implements Session {
  readonly cookies: Session["cookies"];
  readonly schemes = new Map<string, SchemeHandler>();
  mayOpen = async (_url: string) => true;
  requestRule: RequestRule | null = null;
  decidePermission: PermissionRule = () => false;
  extensions: { id: string }[] = [];

  constructor(
    calls: Call[],
    readonly isInMemory = false,
  ) {
    super(calls);
    this.cookies = new MemoryCookies(calls);
  }

  handleScheme(scheme: string, handler: SchemeHandler) {
    this.schemes.set(`${scheme}:`, handler);
  }

  /** What a request for an address of a private scheme gets. */
  async answer(request: Partial<SchemeRequest> & Pick<SchemeRequest, "url">): Promise<Response> {
    const handler = this.schemes.get(new URL(request.url).protocol);
    if (!handler) throw new Error(`Nobody serves ${request.url}`);
    const shared = {
      method: "GET",
      headers: new Headers(),
      isMainFrame: true,
      isDocument: false,
      isFramed: false,
      askerUrl: "",
    };
    return handler({ ...shared, ...request });
  }

  onBeforeDocument(urls: string[], mayCome: (url: string) => Promise<boolean>) {
    const matches = urlMatcher(urls);
    this.mayOpen = async (url) => !matches(url) || mayCome(url);
  }

  onBeforeRequest(decide: RequestRule | null) {
    this.requestRule = decide;
  }

  onPermissionRequest(decide: PermissionRule) {
    this.decidePermission = decide;
  }

  /** No script runs in these pages. */
  openWorld(): World {
    const enter = async (document: PageDocument) => ({ document, run: async () => undefined });
    return { setStartScript() {}, setSiteScript() {}, enter, close() {} };
  }

  onDocument() {}
  onDocumentPolicy() {}
  onBeforeSendHeaders() {}
  onHeadersReceived() {}
  async clearStorageData() {}
}

export class MemorySessions extends Noted implements Sessions {
  readonly default: MemorySession;
  private readonly partitions = new Map<string, MemorySession>();

  constructor(private readonly calls: Call[]) {
    super(calls);
    this.default = new MemorySession(calls);
  }

  fromPartition(name: string): MemorySession {
    const known = this.partitions.get(name);
    const session = known ?? new MemorySession(this.calls, !name.startsWith("persist:"));
    this.partitions.set(name, session);
    return session;
  }

  declareSchemes() {}
}

class MemoryCookies extends Noted {
  private readonly stored: StoredCookie[] = [];

  async list() {
    return this.stored;
  }

  async set({ url, name, domain = new URL(url).hostname, path = "/" }: Cookie) {
    if (!/^https?:/.test(url)) throw new Error("a URL must have scheme http or https");
    this.stored.push({ name, domain, path });
  }
}

interface LoadedDocument {
  status: number;
  title?: string;
}

/**
 * Rejects with a `LoadError` where a browser shows an error page. Only the shell's own schemes have
 * content here: web pages are empty, and nobody is asked for them.
 */
export async function fetchDocument(
  url: string,
  session: MemorySession,
  page: WebContents,
): Promise<LoadedDocument> {
  const { protocol, hostname } = new URL(url);
  if (!(await session.mayOpen(url))) throw loadError(-20, "ERR_BLOCKED_BY_CLIENT");
  if (session.schemes.has(protocol)) {
    const request = { url, page, isMainFrame: true, isDocument: true };
    const response = await session.answer(request).catch(() => Response.error());
    if (response.type === "error") throw loadError(-2, "ERR_FAILED");
    return {
      status: response.status,
      title: /<title>(.*?)<\/title>/is.exec(await response.text())?.[1],
    };
  }
  if (toPageUrl(url) !== url) throw loadError(-2, "ERR_FAILED");
  // Names under this ending exist nowhere.
  if (hostname.endsWith(".invalid")) throw loadError(-105, "ERR_NAME_NOT_RESOLVED");
  return { status: 200 };
}
