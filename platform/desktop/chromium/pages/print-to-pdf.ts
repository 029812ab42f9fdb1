import { execFile } from "node:child_process";
import { randomUUID } from "node:crypto";
import { once } from "node:events";
import { mkdtempSync, writeFileSync } from "node:fs";
import { rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { promisify } from "node:util";
import type { Protocol } from "devtools-protocol";
import { startBrowser } from "#shared/device/chromium/browser-process.ts";
import type { DevToolsSession } from "#shared/device/chromium/devtools.ts";
import type { PaperOptions, PrintOptions } from "../../contract.ts";
import { Switches } from "../process/switches.ts";
import { fulfill } from "../sessions/requests.ts";
import { scriptOf } from "./injected.ts";

/** What the program's own Chromium has, and the one that prints needs. */
export interface PrintSurroundings {
  /** Another one on the PATH may not reach the folder for temporary files. */
  readonly browserProgram: string;
  readonly reachesLoopback: boolean;
  /** Null for an address that is not the program's. */
  serve(url: string, isDocument: boolean): Promise<Response> | null;
}

/** What a document sees that lays itself out by a script. */
const size = { width: 1024, height: 768 };

const snapshotReadyMs = 20_000;

/** In inches. */
const a4 = { paperWidth: 210 / 25.4, paperHeight: 297 / 25.4 };

/** Views cannot be printed, so a second Chromium without a display opens the document for it. */
export async function printToPdf(
  html: string,
  { readyWithinMs, url, policy, ...options }: PrintOptions,
  surroundings: PrintSurroundings,
): Promise<Uint8Array> {
  return withPrinter(surroundings, async ({ page, targetId }) => {
    const site = new PrintedSite(page, targetId, { html, url, policy }, surroundings);
    await atMost(readyWithinMs, site.open());
    return readPdf(page, options);
  });
}

/** The snapshot of a page has all that this shows, and no scripts. */
export async function printSnapshot(
  mhtml: string,
  options: PaperOptions,
  browserProgram: string,
): Promise<Uint8Array> {
  return withPrinter({ browserProgram, reachesLoopback: false }, async ({ page, profile }) => {
    const path = join(profile, "page.mhtml");
    writeFileSync(path, mhtml);
    const address = pathToFileURL(path).href;
    // Its site could else learn that it is printed, and its frames could show files of the user.
    page.on("Fetch.requestPaused", ({ requestId, request }) => {
      if (request.url === address) page.tell("Fetch.continueRequest", { requestId });
      else page.tell("Fetch.failRequest", { requestId, errorReason: "Aborted" });
    });
    await page.send("Fetch.enable", {});
    await page.send("Page.enable");
    // None of our own scripts runs in it either.
    const isReady = new Promise<void>((resolve) => page.on("Page.loadEventFired", () => resolve()));
    const { errorText } = await page.send("Page.navigate", { url: address });
    if (errorText) throw new Error(`The page could not be printed: ${errorText}`);
    await atMost(snapshotReadyMs, isReady);
    return readPdf(page, options);
  });
}

interface Printer {
  page: DevToolsSession;
  targetId: string;
  /** It goes with the printer. */
  profile: string;
}

async function withPrinter<Result>(
  { browserProgram, reachesLoopback }: Omit<PrintSurroundings, "serve">,
  use: (printer: Printer) => Promise<Result>,
): Promise<Result> {
  const profile = mkdtempSync(join(tmpdir(), "print-"));
  try {
    const switches = new Switches();
    switches.set("headless");
    if (reachesLoopback) switches.letPagesReachLoopback();
    const args = switches.toArguments();
    const { devTools, process } = await startBrowser(browserProgram, profile, args, {});
    const ended = once(process, "exit");
    try {
      const { browser } = devTools;
      // Otherwise it could put files into the user's folder, and nobody would have asked for them.
      await browser.send("Browser.setDownloadBehavior", { behavior: "deny" });
      const blank = { url: "about:blank", ...size };
      const { targetId } = await browser.send("Target.createTarget", blank);
      const attached = await browser.send("Target.attachToTarget", { targetId, flatten: true });
      return await use({ page: devTools.session(attached.sessionId), targetId, profile });
    } finally {
      devTools.browser.tell("Browser.close");
      // It may hear nothing any more.
      if (devTools.isClosed) process.kill();
      await ended;
    }
  } finally {
    // Its helpers may still be writing for a moment.
    await rm(profile, { recursive: true, force: true, maxRetries: 20 });
  }
}

async function readPdf(page: DevToolsSession, options: PaperOptions): Promise<Uint8Array> {
  // By itself Chromium takes American paper. Only some systems know this program and that word.
  const paper = await promisify(execFile)("locale", ["height"]).catch(() => null);
  const isA4 = paper?.stdout.trim() === "297";
  const { data } = await page.send("Page.printToPDF", { ...(isA4 && a4), ...options });
  return Buffer.from(data, "base64");
}

/**
 * The document under an address that only this export knows, with all that lies beside it. As a file, it could draw
 * other files of the user.
 */
class PrintedSite {
  private readonly origin = `https://${randomUUID()}.invalid`;
  private readonly address: string;
  private isOpen = false;

  constructor(
    private readonly page: DevToolsSession,
    private readonly mainFrameId: string,
    private readonly document: Pick<PrintOptions, "url" | "policy"> & { html: string },
    private readonly surroundings: PrintSurroundings,
  ) {
    const { url } = document;
    this.address = this.origin + (url ? new URL(url).pathname : "/");
  }

  async open() {
    const { address, page } = this;
    page.on("Fetch.requestPaused", (paused) => {
      this.answer(paused).catch(() => this.refuse(paused.requestId));
    });
    // A question to the user would hold the page for good.
    page.on("Page.javascriptDialogOpening", () =>
      page.tell("Page.handleJavaScriptDialog", { accept: true }),
    );
    await page.send("Page.enable");
    await page.send("Fetch.enable", {
      patterns: [{ urlPattern: `${this.origin}/*` }, { urlPattern: "*", resourceType: "Document" }],
    });
    const { errorText } = await page.send("Page.navigate", { url: address });
    if (errorText) throw new Error(`The document did not load: ${errorText}`);
    await page.send("Runtime.evaluate", {
      expression: scriptOf(untilReady),
      awaitPromise: true,
    });
  }

  private async answer({
    requestId,
    request,
    frameId,
    resourceType,
  }: Protocol.Fetch.RequestPausedEvent) {
    const { page, surroundings } = this;
    const isDocument = resourceType === "Document";
    if (isDocument && frameId === this.mainFrameId) return this.answerItself(requestId);
    const { origin, pathname, search } = new URL(request.url);
    if (origin !== this.origin) return page.tell("Fetch.continueRequest", { requestId });
    const { url: siteUrl } = this.document;
    if (!siteUrl) return this.refuse(requestId);
    const url = new URL(pathname + search, siteUrl).href;
    const served = await surroundings.serve(url, isDocument);
    if (served) return fulfill(page, requestId, served);
    page.tell("Fetch.continueRequest", { requestId, url });
  }

  /**
   * A script may send the page elsewhere. But this document is to be printed, and the address of another one could
   * tell its site what this one has read. So the page gets no content, and stays.
   */
  private async answerItself(requestId: string) {
    const { html, policy } = this.document;
    const headers = new Headers({ "Content-Type": "text/html; charset=utf-8" });
    if (policy) headers.set("Content-Security-Policy", policy);
    const answer = this.isOpen
      ? new Response(null, { status: 204 })
      : new Response(html, { headers });
    this.isOpen = true;
    await fulfill(this.page, requestId, answer);
  }

  private refuse(requestId: string) {
    this.page.tell("Fetch.failRequest", { requestId, errorReason: "Aborted" });
  }
}

/**
 * Runs in the document: through with what it loads, with what its scripts make of that, such as charts that grow to
 * their size, and with its fonts.
 */
function untilReady(): Promise<unknown> {
  return new Promise((resolve) => {
    const check = () => {
      if (document.readyState !== "complete") return;
      setTimeout(() => document.fonts.ready.then(resolve, resolve), 2000);
    };
    document.addEventListener("readystatechange", check);
    check();
  });
}

async function atMost<Result>(limitMs: number, result: Promise<Result>): Promise<Result> {
  let timer: NodeJS.Timeout | undefined;
  const late = new Promise<never>((_, reject) => {
    const message = `The document was not ready to print after ${limitMs / 1000} seconds.`;
    timer = setTimeout(() => reject(new Error(message)), limitMs);
  });
  return Promise.race([result, late]).finally(() => clearTimeout(timer));
}
