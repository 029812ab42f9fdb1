/*
 * Passes the calls of extensions to the client page of the window they concern, and gives back its
 * answer as a promise. Calls for side panels are answered within the shell; for the others the tab
 * numbers in the payload decide which windows are asked. Each question waits in one shared map
 * under a random id, until `resolve` brings the answer or its time runs out, whichever comes
 * first.
 */
import { randomUUID } from "node:crypto";
import type { ForwardedCall, InstalledExtension } from "#platform/browser-engine/contract.ts";
import { recordOf } from "#shared/json.ts";
import { browserTabIdForChromeTabId } from "#shared/types/chrome-tab-id.ts";
import type { ExtensionProductAnswer } from "#shared/types/extension-bridge.ts";
import type { TabPlacement } from "../browser/tab-placements.ts";
import type { Shell } from "../shell.ts";
import type { ShellWindow } from "../windows/shell-window.ts";

const requestTimeoutMs = 15_000;

/** Here the client may have to ask the user first. */
const questionTimeoutMs = 300_000;
/**
 * The whole type has to match: `tabs.remove` may take five minutes, a type that is not listed 15
 * seconds.
 */
const questions = ["permissions.request", "tabs.remove", "tabs.update"];

interface PendingRequest {
  resolve(result: unknown): void;
  reject(error: Error): void;
  stopWaiting(): void;
}

/** Has the client's page answer what extensions ask of the program itself, such as its bookmarks. */
export class ExtensionProductBridge {
  private readonly pending = new Map<string, PendingRequest>();

  constructor(private readonly shell: Shell) {}

  readonly forward = async (call: ForwardedCall): Promise<unknown> => {
    const { partition, extensionId, type, payload } = call;
    const { browser, sidePanels } = this.shell;
    const extension = browser.engine.extensions.extensionForRuntimeId(partition, extensionId);
    if (!type.startsWith("sidePanel.")) return this.askWhoHas(call, extension);
    return sidePanels.answer(type, payload, partition, extension);
  };

  /** The client's page has answered. */
  resolve({ requestId, result, error }: ExtensionProductAnswer) {
    const request = this.pending.get(requestId);
    if (!request) throw new Error(`Unknown extension product request ${requestId}`);
    this.pending.delete(requestId);
    request.stopWaiting();
    if (error) request.reject(new Error(error));
    else request.resolve(result);
  }

  /** The window in which the user was last, or which has last asked for the extensions of the partition. */
  private windowFor(partition: string): ShellWindow {
    const found = this.shell.extensions.windowOf(partition);
    if (!found) throw new Error(`No focused browser tab for partition ${partition}`);
    return found;
  }

  /** Extensions know the tabs of all windows, and a client only its own. */
  private askWhoHas(call: ForwardedCall, extension: InstalledExtension): Promise<unknown> {
    const { partition, payload } = call;
    // Both are taken out of the payload, since a client is given its own id of the tab in place of
    // the number.
    const { tabId, tabIds, ...others } = recordOf(payload);
    const askFor = (number: unknown) => {
      const { shellWindow, browserTabId } = this.tabOf(partition, Number(number));
      return this.ask(shellWindow, extension, call, { ...others, tabId: browserTabId });
    };
    // One number or a list will do: `[3, 5]` becomes two requests with a `tabId` each, perhaps to
    // different windows. An empty list asks nobody, and the first failure rejects the whole call.
    if (tabIds !== undefined) return Promise.all([tabIds].flat().map(askFor)).then(() => undefined);
    if (tabId !== undefined) return askFor(tabId);
    return this.ask(this.windowFor(partition), extension, call, payload);
  }

  /** The tabs of other partitions, and so incognito ones, are not there for an extension. */
  private tabOf(
    partition: string,
    number: number,
  ): Pick<TabPlacement, "shellWindow" | "browserTabId"> {
    // A placed tab of another partition gets the same error as a number that nobody knows. Resting
    // tabs are searched only where there is no placement at all.
    const { browser, restingTabs } = this.shell;
    const browserTabId = browserTabIdForChromeTabId(number) ?? "";
    const placement = browser.placements.find(browserTabId);
    if (placement?.partition === partition) return placement;
    const shellWindow = placement ? undefined : restingTabs.windowOf(partition, browserTabId);
    if (!shellWindow) throw new Error(`Unknown Chrome tab ID: ${number}`);
    return { shellWindow, browserTabId };
  }

  private ask(
    { browserTabs }: ShellWindow,
    { browserExtensionId: appId, extensionId }: InstalledExtension,
    { type, isCalled }: ForwardedCall,
    payload: unknown,
  ): Promise<unknown> {
    const requestId = randomUUID();
    const answer = new Promise((resolve, reject) => {
      const limitMs = questions.includes(type) ? questionTimeoutMs : requestTimeoutMs;
      // The entry goes with the timeout, so an answer that comes later makes `resolve` throw for
      // an unknown request.
      const stopWaiting = this.shell.clock.after(limitMs, () => {
        this.pending.delete(requestId);
        reject(new Error(`Extension product request timed out: ${type}`));
      });
      // The executor of a promise runs at once, so the entry is there before the request is sent
      // below.
      this.pending.set(requestId, { resolve, reject, stopWaiting });
    });
    const request = { requestId, appId, extensionId, type, payload, isCalled };
    browserTabs.sendToRenderer("browser:onExtensionipcClientRequest", request);
    return answer;
  }
}
