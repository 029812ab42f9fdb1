import { ownValue, recordOf } from "../../../../json.ts";
import { toError } from "../../../../to-error.ts";
import type { BrowserBridge } from "../../../../types/browser-bridge.ts";
import type { ExtensionProductRequest } from "../../../../types/extension-bridge.ts";
import type { AppRuntime } from "../../../app-runtime.ts";
import type { Disposer } from "../../../ground/stores/disposers.ts";
import type { BrowserExtensionsLayer } from "../browser-extensions-layer.ts";
import type { ChromeApiContext, ChromeCalls } from "./chrome-call.ts";
import { tabCalls } from "./tab-calls.ts";

const calls: ChromeCalls = { ...tabCalls };

/** Answers what extensions ask of the client, such as its tabs. */
export class ExtensionRequests {
  constructor(
    private readonly runtime: AppRuntime,
    private readonly browser: BrowserExtensionsLayer,
    private readonly bridge: BrowserBridge,
  ) {}

  start(): Disposer {
    return this.bridge.onExtensionipcClientRequest(
      (request) => void this.handleExtensionIpcRequest(request),
    );
  }

  /** The shell may have given up by then. */
  private async handleExtensionIpcRequest({
    requestId,
    type,
    payload,
    ...caller
  }: ExtensionProductRequest) {
    const { runtime, browser, bridge } = this;
    const context = { runtime, browser, ...caller };
    const answer = await routeChromeApiCall(type, payload, context).then(
      (result) => ({ requestId, result }),
      (error) => ({ requestId, error: toError(error).message }),
    );
    await bridge.resolveExtensionipcClientRequest(answer).catch(() => {});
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
