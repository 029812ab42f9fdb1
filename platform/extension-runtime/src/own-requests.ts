import type { IncomingMessage } from "node:http";
import { PassThrough, pipeline, Readable } from "node:stream";
import { buffer } from "node:stream/consumers";
import { finished } from "node:stream/promises";
import { brotliDecompressSync, gunzipSync, inflateSync } from "node:zlib";
import type { Protocol } from "devtools-protocol";
import { askServer } from "../../../shared/device/server-request.ts";
import { withoutFragment } from "../../../shared/url/match-pattern.ts";
import { fromPageUrl } from "../../../shared/url/scheme-url.ts";
import type { PageDebugger, StreamedAnswers } from "../../desktop/contract.ts";
import { log } from "./logger.ts";
import type { RunningExtension } from "./running-extension.ts";

const shortMs = 100;
const largestPiece = 1024 * 1024;

/** Chromium goes on at once, but for what it asks the other host before. */
const longestWayMs = 60_000;

type Paused = Protocol.Fetch.RequestPausedEvent;

/**
 * To a browser an extension's page is one of the web, whose requests other sites refuse. So the program makes them, for
 * the hosts that the extension may reach, with the partition's cookies.
 */
export class OwnRequests {
  private stopListening: (() => void) | null = null;
  /** Requests that servers have led elsewhere, until Chromium asks there. */
  private readonly led = new Map<string, { extension: RunningExtension; url: string }>();

  constructor(
    private readonly protocol: PageDebugger,
    private readonly extensions: ReadonlyMap<string, RunningExtension>,
    private readonly ownServers: RegExp,
    private readonly answers: StreamedAnswers,
  ) {}

  /** Chromium passes on only the requests of documents that come afterwards. */
  begin(): Promise<void> {
    if (!this.protocol.isAttached()) this.protocol.attach();
    this.stopListening ??= this.protocol.on((method, params) => {
      if (method === "Fetch.requestPaused") void this.take(params as Paused);
    });
    return this.send("Fetch.enable", { patterns: [{ urlPattern: "http*://*" }] });
  }

  /** The page shows a site again, whose requests are its own. */
  end() {
    this.stopListening?.();
    this.stopListening = null;
    return this.send("Fetch.disable", {});
  }

  private async take(paused: Paused) {
    const { requestId, request, resourceType } = paused;
    // The tab may go on to such a page, which is closed to extensions.
    const isAsked = resourceType !== "Document";
    if (isAsked && this.ownServers.test(`${new URL(request.url).origin}/`)) {
      return this.send("Fetch.failRequest", { requestId, errorReason: "BlockedByClient" });
    }
    const extension = this.callerOf(paused);
    const isOwn = fromPageUrl(request.url) !== request.url;
    if (isOwn || !extension?.sites.mayReach(request.url)) {
      return this.send("Fetch.continueRequest", { requestId });
    }
    try {
      const origin = headerOf(request, "Origin") ?? new URL(extension.baseUrl).origin;
      const answer = isPreflight(request)
        ? preflight(request)
        : await this.fetch(request, extension);
      const headers = {
        ...answer.headers,
        "Access-Control-Allow-Origin": origin,
        "Access-Control-Allow-Credentials": "true",
        "Access-Control-Expose-Headers": Object.keys(answer.headers).join(),
      };
      if ("unfinished" in answer) {
        const { unfinished, status } = answer;
        const response = new Response(unfinished, { status, headers: headers as HeadersInit });
        const url = this.answers.offer(response);
        return await this.send("Fetch.continueRequest", { requestId, url });
      }
      const responseHeaders = Object.entries(headers).flatMap(([name, value]) =>
        [value].flat().map((one) => ({ name, value: one })),
      );
      if ("location" in answer) this.noteLed(requestId, extension, `${answer.location}`);
      const { response } = answer;
      // One that is too large is refused, and would leave the extension waiting.
      await this.protocol.send("Fetch.fulfillRequest", { requestId, responseHeaders, ...response });
    } catch (error) {
      const message = `${request.url} can't be reached: ${(error as Error).message}`;
      log({ level: "warn", source: extension.source.name, message });
      await this.send("Fetch.failRequest", { requestId, errorReason: "Failed" });
    }
  }

  /** Not each that is led elsewhere goes there. */
  private noteLed(requestId: string, extension: RunningExtension, url: string) {
    this.led.set(requestId, { extension, url: withoutFragment(url) });
    setTimeout(() => this.led.delete(requestId), longestWayMs).unref();
  }

  /** The browser says so, and a page can't. */
  private callerOf({ request, redirectedRequestId = "" }: Paused): RunningExtension | undefined {
    // At another host it has no origin any more, and sandboxed frames have none either.
    const led = isPreflight(request)
      ? [...this.led.values()].find(({ url }) => url === request.url)
      : this.led.get(redirectedRequestId);
    if (led && !isPreflight(request)) this.led.delete(redirectedRequestId);
    if (led) return led.extension;
    const url = fromPageUrl(`${headerOf(request, "Origin") ?? headerOf(request, "Referer")}`);
    const { protocol, host } = URL.parse(url) ?? {};
    return protocol === "chrome-extension:" ? this.extensions.get(host ?? "") : undefined;
  }

  private async fetch(request: Protocol.Network.Request, { baseUrl }: RunningExtension) {
    const { url, method, headers } = request;
    const found = (await this.protocol.send("Network.getCookies", {
      urls: [url],
    })) as Protocol.Network.GetCookiesResponse;
    const cookie = found.cookies.map(({ name, value }) => `${name}=${value}`).join("; ");
    const body = Buffer.concat(
      (request.postDataEntries ?? []).map(({ bytes = "" }) => Buffer.from(bytes, "base64")),
    );
    const sent: Record<string, string> = { "Accept-Encoding": "gzip, br" };
    for (const [name, value] of Object.entries(headers)) {
      // Servers know the extension by its own name, and hear no other address of it.
      if (!value.startsWith(baseUrl.slice(0, -1))) sent[name] = value;
      else if (name.toLowerCase() === "origin") sent[name] = fromPageUrl(value);
    }
    if (cookie) sent.Cookie = cookie;
    const answer = await askServer(url, method, sent, body);
    const { "content-encoding": encoding, ...told } = answer.headers;
    for (const name of ["content-length", "transfer-encoding", "connection"]) delete told[name];
    const kept = Object.entries(told).filter(([name]) => !name.startsWith("access-control-"));
    const all = Object.fromEntries(kept) as Record<string, string | string[]>;
    const status = answer.statusCode ?? 500;
    const response = { responseCode: status, responsePhrase: answer.statusMessage || undefined };
    const location = URL.parse(answer.headers.location ?? "", url)?.href;
    if (location && [301, 302, 303, 307, 308].includes(status)) {
      answer.destroy();
      return { headers: all, response, location };
    }
    const arriving = pipeline(answer, new PassThrough({ highWaterMark: largestPiece }), () => {});
    // What comes by another address brings no cookies.
    if (!all["set-cookie"] && !(await isWholeSoon(answer))) {
      const headers = { ...all, ...(encoding && { "content-encoding": encoding }) };
      return { headers, status, unfinished: Readable.toWeb(arriving) as BodyInit };
    }
    return {
      headers: all,
      response: { ...response, body: decode(await buffer(arriving), encoding).toString("base64") },
    };
  }

  /** The page may have gone. */
  private async send(method: string, params: object) {
    await this.protocol.send(method, params).catch(() => {});
  }
}

/** Whatever takes longer is written bit by bit, or large. */
async function isWholeSoon(answer: IncomingMessage): Promise<boolean> {
  const late = new Promise((resolve) => setTimeout(resolve, shortMs).unref());
  await Promise.race([finished(answer), late]);
  return answer.complete;
}

const isPreflight = (request: Protocol.Network.Request) =>
  headerOf(request, "Access-Control-Request-Method") !== undefined;

function preflight(request: Protocol.Network.Request) {
  const headers = {
    "Access-Control-Allow-Methods": headerOf(request, "Access-Control-Request-Method") ?? "",
    "Access-Control-Allow-Headers": headerOf(request, "Access-Control-Request-Headers") ?? "",
  };
  return { headers, response: { responseCode: 204 } };
}

function headerOf({ headers }: Protocol.Network.Request, wanted: string): string | undefined {
  const name = Object.keys(headers).find((one) => one.toLowerCase() === wanted.toLowerCase());
  return name && headers[name];
}

function decode(content: Buffer, encoding?: string): Buffer {
  if (encoding === "gzip") return gunzipSync(content);
  if (encoding === "br") return brotliDecompressSync(content);
  return encoding === "deflate" ? inflateSync(content) : content;
}
