/*
 * Takes the requests of extensions from the shell, runs the matching call and sends back its
 * result or error under the same request id. The calls of several areas are joined in one table,
 * looked up by name. Before that, a request has to come from an extension enabled in the open
 * space, or concern a single page the browser has a session for.
 */
import { ownValue, recordOf, textOf } from "../../../../json.ts";
import { toError } from "../../../../to-error.ts";
import type { BrowserBridge } from "../../../../types/browser-bridge.ts";
import type { ExtensionProductRequest } from "../../../../types/extension-bridge.ts";
import type { Disposer } from "../../../ground/stores/disposers.ts";
import { bookmarkCalls } from "./bookmark-calls.ts";
import type { ChromeApiContext, ChromeCalls } from "./chrome-call.ts";
import { historyCalls } from "./history-calls.ts";
import { permissionCalls } from "./permission-calls.ts";
import { sessionCalls } from "./session-calls.ts";
import { tabCalls } from "./tab-calls.ts";
import { windowCalls } from "./window-calls.ts";

const calls: ChromeCalls = {
  ...tabCalls,
  ...windowCalls,
  ...bookmarkCalls,
  ...historyCalls,
  ...sessionCalls,
  ...permissionCalls,
};

/** They concern one page alone, which goes on while its window shows another space. */
const pageCalls = [
  ...["tabs.update", "tabs.remove", "tabs.reload", "tabs.goBack", "tabs.goForward"],
  ...["tabs.getZoom", "tabs.setZoom"],
];

/** Answers what extensions ask of the client, such as its tabs. */
export class ExtensionRequests {
  constructor(
    private readonly bridge: BrowserBridge,
    private readonly context: Omit<ChromeApiContext, "appId" | "isCalled">,
  ) {}

  start(): Disposer {
    return this.bridge.onExtensionipcClientRequest(
      (request) => void this.handleExtensionIpcRequest(request),
    );
  }

  /** The shell may have given up by then. */
  private async handleExtensionIpcRequest(request: ExtensionProductRequest) {
    const { requestId } = request;
    // A failure becomes an answer too, so the extension hears the message instead of waiting on.
    const answer = await this.answer(request).then(
      (result) => ({ requestId, result }),
      (error) => ({ requestId, error: toError(error).message }),
    );
    await this.bridge.resolveExtensionipcClientRequest(answer).catch(() => {});
  }

  private async answer(request: ExtensionProductRequest): Promise<unknown> {
    const { type, payload, appId, isCalled } = request;
    const { browser, browserExtensions } = this.context;
    // The enabled rows are read only after this, or an early request could be refused for want of
    // rows.
    await browserExtensions.whenRead();
    const isOfSpace = browserExtensions.enabledRows.some(({ id }) => id === appId);
    // Without a tab id this is empty, so such a call from another space isn't taken for one about
    // a page.
    const browserTabId = textOf(recordOf(payload).tabId) ?? "";
    const isOfPage = pageCalls.includes(type) && browser.sessionIdOf(browserTabId) !== null;
    if (!isOfSpace && !isOfPage) throw new Error(`chrome.${type}: another space is open`);
    return routeChromeApiCall(type, payload, { ...this.context, appId, isCalled });
  }
}

/**
 * Doesn't look at spaces, which is left to `answer`. An unknown name rejects, as does a call that
 * throws at once, because the function is async.
 */
export async function routeChromeApiCall(
  type: string,
  payload: unknown,
  context: ChromeApiContext,
): Promise<unknown> {
  const call = ownValue(calls, type);
  if (!call) throw new Error(`chrome.${type} is not available`);
  return call(recordOf(payload), context);
}
