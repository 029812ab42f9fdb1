import { ownValue, recordOf } from "../../../../json.ts";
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

/** Answers what extensions ask of the client, such as its tabs. */
export class ExtensionRequests {
  constructor(
    private readonly bridge: BrowserBridge,
    private readonly context: Omit<ChromeApiContext, "appId">,
  ) {}

  start(): Disposer {
    return this.bridge.onExtensionipcClientRequest(
      (request) => void this.handleExtensionIpcRequest(request),
    );
  }

  /** The shell may have given up by then. */
  private async handleExtensionIpcRequest(request: ExtensionProductRequest) {
    const { requestId, type, payload, appId } = request;
    const answer = await routeChromeApiCall(type, payload, {
      ...this.context,
      appId,
    }).then(
      (result) => ({ requestId, result }),
      (error) => ({ requestId, error: toError(error).message }),
    );
    await this.bridge.resolveExtensionipcClientRequest(answer).catch(() => {});
  }
}

export async function routeChromeApiCall(
  type: string,
  payload: unknown,
  context: ChromeApiContext,
): Promise<unknown> {
  const call = ownValue(calls, type);
  if (!call) throw new Error(`chrome.${type} is not available`);
  return call(recordOf(payload), context);
}
