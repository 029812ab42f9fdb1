import type { Protocol } from "devtools-protocol";
import type { WebContents } from "#platform/desktop/contract.ts";
import type { NetworkRequest } from "#shared/types/browser-engine.ts";

type Events = {
  "Network.requestWillBeSent": Protocol.Network.RequestWillBeSentEvent;
  "Network.requestServedFromCache": Protocol.Network.RequestServedFromCacheEvent;
  "Network.responseReceived": Protocol.Network.ResponseReceivedEvent;
  "Network.loadingFinished": Protocol.Network.LoadingFinishedEvent;
  "Network.loadingFailed": Protocol.Network.LoadingFailedEvent;
};

const maxRequests = 200;
const maxTextLength = 20_000;

/** After the last question, since the user may go on in the tab alone. */
const recordedMs = 600_000;

/** Requests whose answers somebody may want to read. */
const readTypes: ReadonlySet<string> = new Set(["Document", "XHR", "Fetch"]);

interface OpenRequest {
  request: NetworkRequest;
  startedAt: number;
}

/** The last requests of a tab, while somebody asks for them. */
export class NetworkLog {
  private requests: NetworkRequest[] = [];
  private readonly open = new Map<string, OpenRequest>();
  private timer: NodeJS.Timeout | null = null;

  get isOn(): boolean {
    return this.timer !== null;
  }

  get all(): NetworkRequest[] {
    return this.requests.slice(-maxRequests);
  }

  /** How much Chromium keeps for us. Nothing while nobody asks. */
  get limits(): Protocol.Network.EnableRequest {
    // Without a limit it tells all that a page sends, and everything stands still meanwhile.
    if (!this.isOn) return { maxTotalBufferSize: 0, maxResourceBufferSize: 0, maxPostDataSize: 1 };
    const sizes = { maxTotalBufferSize: 10_000_000, maxResourceBufferSize: 1_000_000 };
    return { ...sizes, maxPostDataSize: maxTextLength };
  }

  /** Answers whether that is new. */
  record(): boolean {
    const isNew = !this.isOn;
    if (this.timer) clearTimeout(this.timer);
    this.timer = setTimeout(() => this.end(), recordedMs);
    this.timer.unref();
    return isNew;
  }

  end() {
    if (this.timer) clearTimeout(this.timer);
    this.timer = null;
    this.requests = [];
    this.open.clear();
  }

  follow(page: WebContents) {
    page.debugger.on((method, params) => {
      if (this.isOn) this.note(page, method as keyof Events, params as never);
    });
  }

  private note<Name extends keyof Events>(page: WebContents, name: Name, params: Events[Name]) {
    if (name === "Network.requestWillBeSent") {
      return this.begin(params as Events["Network.requestWillBeSent"]);
    }
    const known = name.startsWith("Network.") && this.open.get(params.requestId);
    if (!known) return;
    const { request } = known;
    switch (name) {
      case "Network.requestServedFromCache":
        request.fromCache = true;
        return;
      case "Network.responseReceived":
        return take(request, (params as Events["Network.responseReceived"]).response);
      case "Network.loadingFinished": {
        const { encodedDataLength } = params as Events["Network.loadingFinished"];
        request.sizeBytes = encodedDataLength;
        if (readTypes.has(request.resourceType ?? "")) void this.readBody(page, params, request);
        break;
      }
      case "Network.loadingFailed":
        request.failed = true;
        request.errorText = (params as Events["Network.loadingFailed"]).errorText;
        break;
      default:
        return;
    }
    this.close(params as Events["Network.loadingFinished"]);
  }

  private begin(event: Events["Network.requestWillBeSent"]) {
    const { redirectResponse, request: sent, requestId, timestamp, type } = event;
    const before = this.open.get(requestId);
    if (before && redirectResponse) {
      take(before.request, redirectResponse);
      this.close(event);
    }
    if (!/^(https?|wss?):/.test(sent.url)) return;
    const request: NetworkRequest = {
      method: sent.method,
      url: excerpt(sent.url + (sent.urlFragment ?? "")),
      resourceType: type,
      requestHeaders: excerpts(sent.headers),
      ...(sent.postData && { requestBody: excerpt(sent.postData) }),
    };
    this.open.set(requestId, { request, startedAt: timestamp });
    this.requests.push(request);
    // Some pages ask all the time, so it is not cut each time.
    if (this.requests.length > 2 * maxRequests) this.requests = this.all;
  }

  private close({ requestId, timestamp }: { requestId: string; timestamp: number }) {
    const known = this.open.get(requestId);
    if (known) known.request.durationMs = Math.round((timestamp - known.startedAt) * 1000);
    this.open.delete(requestId);
  }

  private async readBody(
    page: WebContents,
    { requestId }: { requestId: string },
    request: NetworkRequest,
  ) {
    const answer = await page.debugger
      .send("Network.getResponseBody", { requestId })
      .catch(() => null);
    const { base64Encoded, body } = (answer ??
      {}) as Partial<Protocol.Network.GetResponseBodyResponse>;
    if (body && !base64Encoded) request.responseBody = excerpt(body);
  }
}

/** A copy: a mere part of a long text would keep all of it in memory. */
function excerpt(text: string): string {
  return Buffer.from(text.slice(0, maxTextLength)).toString();
}

function excerpts(headers: Protocol.Network.Headers): Record<string, string> {
  return Object.fromEntries(
    Object.entries(headers).map(([name, value]) => [name, excerpt(String(value))]),
  );
}

function take(
  request: NetworkRequest,
  { fromDiskCache, headers, status, statusText }: Protocol.Network.Response,
) {
  request.status = status;
  request.statusText = statusText;
  request.responseHeaders = excerpts(headers);
  request.fromCache ||= fromDiskCache ?? false;
}
