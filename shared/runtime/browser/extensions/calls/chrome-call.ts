import type { AppRuntime } from "../../../app-runtime.ts";
import type { BrowserExtensionsLayer } from "../browser-extensions-layer.ts";
import type { BrowserExtensionRows } from "../space-extensions.ts";

/** Who asks, and whom this page has to answer. */
export interface ChromeApiContext {
  runtime: AppRuntime;
  browser: BrowserExtensionsLayer;
  /** The id of the extension's row. */
  appId: string;
  /** The user has called it just now, and waits for what it does. */
  isCalled: boolean;
  browserExtensions: BrowserExtensionRows;
  /** Resolves when the shell goes by a change of what the user allows. */
  whenSiteAccessHolds(isKnown: () => boolean): Promise<void>;
}

type ChromeCall = (payload: Record<string, unknown>, context: ChromeApiContext) => unknown;

/** By their names in Chrome, such as "tabs.create". */
export type ChromeCalls = Record<string, ChromeCall>;
