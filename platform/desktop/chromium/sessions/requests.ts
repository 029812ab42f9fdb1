import type { Protocol } from "devtools-protocol";
import type { DevToolsSession } from "#shared/device/chromium/devtools.ts";
import { fromPageUrl } from "#shared/url/scheme-url.ts";
import type { HeaderMap, RequestDecision } from "../../contract.ts";
import { answerWhole } from "../pages/document-answer.ts";
import { type Frame, type Frames, originOf } from "../pages/frames.ts";
import type { OpenedWindows } from "../pages/opened-windows.ts";
import type { ChromiumPage } from "../pages/page.ts";
import { programPath, standInPath } from "../pages/page-bridge.ts";
import { LargeAnswers } from "../process/large-answers.ts";
import type { ChromiumSession, ChromiumSessions } from "./session.ts";

type PausedRequest = Protocol.Fetch.RequestPausedEvent;
type Header = Protocol.Fetch.HeaderEntry;

/** Whose request it is; requests of workers that serve several pages belong to none. */
type FrameOwner = Frame<ChromiumPage>;

/** "XHR", "Fetch" and "EventSource" are one to Chromium here, with what a page loads ahead. */
const typesBesideFetches = [
  ...(["Document", "Stylesheet", "Image", "Media", "Font", "Script"] as const),
  ...(["Ping", "CSPViolationReport", "Other"] as const),
];

/** Answers and changes what pages and their workers request, before it leaves the machine. */
export class Requests {
  readonly largeAnswers = new LargeAnswers();
  private browser: DevToolsSession | null = null;
  /** Service workers and shared workers lie in no window that could decide on what they fetch. */
  private hasSharedWorkers = false;

  constructor(
    private readonly sessions: ChromiumSessions,
    private readonly pages: ReadonlySet<ChromiumPage>,
    private readonly frames: Frames<ChromiumPage>,
    private readonly isFirst: (url: string, frameId: string) => boolean,
    private readonly openedWindows: OpenedWindows,
    private readonly answerSync: (secret: string, channels: string) => string,
  ) {}

  async follow(browser: DevToolsSession) {
    this.browser = browser;
    browser.on("Fetch.requestPaused", async (request) => {
      try {
        await this.take(browser, request);
      } catch (error) {
        // A fault of the shell must not hold up the page.
        browser.tell("Fetch.continueRequest", { requestId: request.requestId });
        throw error;
      }
    });
    // Chromium tells of a worker long before its first script runs.
    browser.on("Target.targetCreated", () => this.countWorkers());
    browser.on("Target.targetDestroyed", () => this.countWorkers());
    browser.ended.then(() => this.largeAnswers.close());
    await this.applyRules();
  }

  private countWorkers() {
    const { hasSharedWorkers } = this.frames;
    if (hasSharedWorkers === this.hasSharedWorkers) return;
    this.hasSharedWorkers = hasSharedWorkers;
    // Chromium may end meanwhile.
    this.applyRules().catch(() => {});
  }

  /** Only these requests wait for the program; all others take their usual way. */
  async applyRules() {
    const sessions = this.sessions.all;
    const asking = sessions.filter(({ holdsRequests }) => holdsRequests);
    this.teachWindows();
    const sent = sessions.flatMap(({ beforeSend }) => beforeSend?.urls ?? []);
    const received = sessions.flatMap((session) => session.received?.urls ?? []);
    const all = { urlPattern: "http*://*" };
    const held = this.windowsDecide(asking)
      ? typesBesideFetches.map((resourceType) => ({ ...all, resourceType }))
      : [all];
    await this.browser?.send("Fetch.enable", {
      patterns: [
        { urlPattern: "http*://*", resourceType: "Document" },
        { urlPattern: `*${programPath}*` },
        { urlPattern: "https://*.invalid/*" },
        ...sent.map((urlPattern) => ({ urlPattern })),
        ...received.map((urlPattern) => ({ urlPattern, requestStage: "Response" as const })),
        ...(asking.length > 0 ? held : []),
      ],
    });
  }

  /** Of the rules by which they decide on what is fetched. */
  private teachWindows() {
    for (const { session, place } of this.pages) {
      place.window.fetchRules
        .bring(session)
        .then((isNew) => (isNew ? this.applyRules() : undefined))
        .catch(() => {});
    }
  }

  /** On all that is fetched. Until then, and while something else could fetch, that waits too. */
  private windowsDecide(asking: ChromiumSession[]): boolean {
    const knowsRule = ({ session, place }: ChromiumPage) =>
      place.window.fetchRules.isCurrent(session);
    const haveRules = asking.every(({ fetchRule }) => fetchRule);
    return haveRules && !this.hasSharedWorkers && [...this.pages].every(knowsRule);
  }

  private async take(browser: DevToolsSession, paused: PausedRequest) {
    const { requestId, request } = paused;
    if (this.isFirst(request.url, paused.frameId)) {
      const headers = { "Content-Type": "text/html" };
      // Without an icon of its own Chromium would look the made-up name up for one.
      const empty = '<link rel="icon" href="data:,">';
      return fulfill(browser, requestId, new Response(empty, { headers }));
    }
    if (this.openedWindows.refuses(paused.frameId, request)) {
      return browser.tell("Fetch.failRequest", { requestId, errorReason: "Aborted" });
    }
    const owner = this.frames.find(paused.frameId);
    const page = owner?.page ?? this.frames.findClient(paused.frameId);
    const session = page?.session;
    const isSaved = isPageDocument(paused, owner) && owner.page.saving.isOn;
    if (isSaved && (paused.responseStatusCode ?? paused.responseErrorReason) !== undefined) {
      const change = owner.page.saving.change(paused);
      if (change) return browser.tell("Fetch.continueResponse", { requestId, ...change });
      return browser.tell("Fetch.failRequest", { requestId, errorReason: "Aborted" });
    }
    const policyRule = paused.resourceType === "Document" ? session?.policyRule : null;
    if (paused.responseErrorReason) return browser.tell("Fetch.continueRequest", { requestId });
    if (paused.responseStatusCode !== undefined) {
      const { changeAnswer } = page ? await this.changesOf(paused, page, owner) : {};
      const changed = changeAnswer && toEntries(changeAnswer(toMap(paused.responseHeaders ?? [])));
      const answer = changed ? { ...paused, responseHeaders: changed } : paused;
      const isOurs = paused.resourceType === "Document" && (policyRule || changed);
      if (isOurs && (await answerWhole(browser, answer, policyRule, !!changed))) return;
      return browser.tell("Fetch.continueResponse", {
        requestId,
        ...(changed && { responseCode: paused.responseStatusCode, responseHeaders: changed }),
        ...this.changeResponse(answer, session, owner),
      });
    }
    const { pathname } = new URL(request.url);
    // Only a window that decides leads there, and refuses whoever names such an address itself.
    const decides = session?.fetchRule && owner?.page.place.window.fetchRules.isCurrent(session);
    if (decides && paused.resourceType === "XHR" && pathname.startsWith(standInPath)) {
      const address = decodeURIComponent(pathname.slice(standInPath.length));
      return fulfill(browser, requestId, await lead(address, request.headers));
    }
    if (pathname.startsWith(programPath)) {
      const channels = pathname.slice(programPath.length);
      try {
        const answer = this.answerSync(request.headers.Accept ?? "", channels);
        return await fulfill(browser, requestId, new Response(answer, { headers: forAnyOrigin }));
      } catch (error) {
        // It must not go on to the site, with the secret in it.
        browser.tell("Fetch.failRequest", { requestId, errorReason: "Failed" });
        throw error;
      }
    }
    const mayLeave =
      !isPageDocument(paused, owner) ||
      (await owner.page.leaving.mayLeave(
        request.url + (request.urlFragment ?? ""),
        paused.networkId,
      ));
    if (!mayLeave) return browser.tell("Fetch.failRequest", { requestId, errorReason: "Aborted" });
    if (paused.resourceType === "Document" && owner && this.isPrevented(paused, owner)) {
      return browser.tell("Fetch.failRequest", { requestId, errorReason: "Aborted" });
    }
    if (isPageDocument(paused, owner)) {
      owner.page.loads.noteMethod(request.method);
      await owner.page.hearOut();
    }
    const url = fromPageUrl(request.url);
    if (paused.resourceType === "Document" && session && !(await session.mayOpen(url))) {
      return browser.tell("Fetch.failRequest", { requestId, errorReason: "BlockedByClient" });
    }
    if (url !== request.url) return this.serve(browser, paused, url, page);
    const decision = page ? await this.decide(paused, page, owner) : false;
    if (decision === true) {
      return browser.tell("Fetch.failRequest", { requestId, errorReason: "BlockedByClient" });
    }
    const { redirectUrl, changeHeaders, changeAnswer } = decision || {};
    if (redirectUrl) return fulfill(browser, requestId, await lead(redirectUrl, request.headers));

    const form = this.openedWindows.takeSent(paused.frameId, request.url);
    const asked = { ...request.headers, ...form?.headers };
    // Chromium has chosen them for an address that is only read, and chooses anew.
    if (form) delete asked.Cookie;
    const usual = session?.beforeSend?.matches(url)
      ? session.beforeSend.change({
          url,
          method: request.method,
          headers: asked,
          page: owner?.page,
        })
      : undefined;
    const headers = changeHeaders ? changeHeaders(usual ?? asked) : (usual ?? (form && asked));
    const interceptResponse = isSaved || !!changeAnswer || !!policyRule?.concerns(url);
    const usualWay = {
      requestId,
      ...form?.content,
      ...(interceptResponse && { interceptResponse }),
    };
    if (!headers) return browser.tell("Fetch.continueRequest", usualWay);
    const changed = { ...usualWay, headers: toEntries(headers) };
    // Chromium takes no request with a name or value that is none of a header.
    await browser
      .send("Fetch.continueRequest", changed)
      .catch(() => browser.tell("Fetch.continueRequest", usualWay));
  }

  private decide(
    { request, resourceType, frameId }: PausedRequest,
    page: ChromiumPage,
    owner: FrameOwner | null,
  ): RequestDecision | Promise<RequestDecision> {
    const { requestRule } = page.session;
    // Such a file lies in the program, though its address looks like that of a site.
    if (!requestRule || page.saving.source) return false;
    const isDocument = resourceType === "Document";
    const isPage = isDocument && owner?.isMainFrame === true;
    // Of what a module imports, "Referer" names the module, which may come from anywhere.
    const asker = this.frames.askerOf(frameId, isDocument);
    const documentUrl = /^(about|blob|data):|^$/.test(asker) ? page.getURL() : asker;
    return requestRule({
      url: request.url,
      method: request.method,
      type: isPage ? "page" : resourceType.toLowerCase(),
      page,
      isMainFrame: !isDocument && owner?.isMainFrame === true,
      documentUrl: isPage ? (request.headers.Referer ?? "") : documentUrl,
    });
  }

  private async changesOf(paused: PausedRequest, page: ChromiumPage, owner: FrameOwner | null) {
    const decision = await this.decide(paused, page, owner);
    return typeof decision === "object" ? decision : {};
  }

  private isPrevented(paused: PausedRequest, owner: FrameOwner): boolean {
    const { page, isMainFrame, url } = owner;
    const target = paused.request.url + (paused.request.urlFragment ?? "");
    if (paused.redirectedRequestId) return isMainFrame && page.leaving.isRedirectPrevented(target);
    if (page.loads.isPrevented(target, isMainFrame ? null : paused.frameId, url)) return true;
    // By itself a page could ask for a password again and again.
    const isLed = isMainFrame && page.presses.isPressed(null) && originOf(target) !== originOf(url);
    if (isLed) page.reports.letSignIn();
    return false;
  }

  private async serve(
    browser: DevToolsSession,
    { requestId, request, resourceType, frameId, redirectedRequestId }: PausedRequest,
    url: string,
    page: ChromiumPage | null | undefined,
  ) {
    const handler = page?.session.schemes.get(new URL(url).protocol);
    try {
      if (!handler) throw new Error(`Nobody serves ${url}`);
      const isDocument = resourceType === "Document";
      const owner = this.frames.find(frameId);
      // Where a site sends a new frame on to is not what the page has asked for.
      const isForNewFrame = isDocument && !redirectedRequestId && this.frames.isNewInPage(frameId);
      const response = await handler({
        url,
        method: request.method,
        headers: new Headers(request.headers),
        page: owner?.page,
        isMainFrame: owner?.isMainFrame || isForNewFrame,
        isDocument,
        isFramed: isDocument && owner?.isMainFrame === false,
        // Of a worker that only begins the browser tells no more than this.
        askerUrl: fromPageUrl(
          this.frames.askerOf(frameId, isDocument) || (request.headers.Referer ?? ""),
        ),
      });
      if (response.type === "error") throw new Error(`${url} has no answer`);
      const address = this.largeAnswers.addressOf(response);
      if (!address) return await fulfill(browser, requestId, response);
      // The page hears nothing of this address.
      browser.tell("Fetch.continueRequest", { requestId, url: address });
    } catch {
      browser.tell("Fetch.failRequest", { requestId, errorReason: "Failed" });
    }
  }

  private changeResponse(
    { request, responseHeaders = [], responseStatusCode = 0 }: PausedRequest,
    session: ChromiumSession | undefined,
    owner: FrameOwner | null,
  ) {
    if (!session?.received?.matches(request.url)) return {};
    const headers = session.received.change({
      url: request.url,
      method: request.method,
      headers: toMap(responseHeaders),
      status: responseStatusCode,
      page: owner?.page,
    });
    return headers && { responseCode: responseStatusCode, responseHeaders: toEntries(headers) };
  }
}

function isPageDocument(
  { resourceType }: PausedRequest,
  owner: FrameOwner | null,
): owner is FrameOwner {
  return resourceType === "Document" && owner?.isMainFrame === true;
}

/** Whoever may ask for the first address may go on to the second. */
async function lead(url: string, { Origin: origin }: HeaderMap): Promise<Response> {
  const headers = {
    "Cache-Control": "no-store",
    "Access-Control-Allow-Origin": origin ?? "*",
    ...(origin && { "Access-Control-Allow-Credentials": "true" }),
  };
  if (!url.startsWith("data:"))
    return new Response(null, { status: 307, headers: { ...headers, Location: url } });
  // Chromium leads no request there.
  const content = await fetch(url);
  const type = content.headers.get("Content-Type") ?? "";
  return new Response(content.body, { headers: { ...headers, "Content-Type": type } });
}

const forAnyOrigin = {
  "Access-Control-Allow-Origin": "*",
  "Cross-Origin-Resource-Policy": "cross-origin",
};

/** A name that comes several times, as that of cookies does, has its values on lines. */
function toMap(headers: Header[]): HeaderMap {
  const map: HeaderMap = {};
  for (const { name, value } of headers) {
    map[name] = name in map ? `${map[name]}\n${value}` : value;
  }
  return map;
}

const toEntries = (headers: HeaderMap): Header[] =>
  Object.entries(headers).flatMap(([name, values]) =>
    values.split("\n").map((value) => ({ name, value })),
  );

export async function fulfill(browser: DevToolsSession, requestId: string, response: Response) {
  const answer = {
    requestId,
    responseCode: response.status,
    responsePhrase: response.statusText || undefined,
    responseHeaders: Array.from(response.headers, ([name, value]) => ({ name, value })),
    body: Buffer.from(await response.arrayBuffer()).toString("base64"),
  };
  // One that is too large would leave the page waiting.
  await browser
    .send("Fetch.fulfillRequest", answer)
    .catch(() => browser.tell("Fetch.failRequest", { requestId, errorReason: "Failed" }));
}
