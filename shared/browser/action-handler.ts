import type { JsonRecord } from "../types/chat.ts";
import type { BrowserScanStore } from "./browser-scan-store.ts";
import type { BrowserEngineFacade, OperationContext } from "./engine-facade.ts";
import { PageHand } from "./page-hand.ts";
import type { BrowserToolResult } from "./tool-result.ts";

export type BrowserActionHandler = (
  input: JsonRecord,
  engine: BrowserEngineFacade,
  operation: OperationContext | undefined,
  scans: BrowserScanStore,
) => Promise<BrowserToolResult>;

export type BrowserActionHandlers = Record<string, BrowserActionHandler>;

/** For an action on the page of one tab. */
export function onPage(
  act: (hand: PageHand, input: JsonRecord) => Promise<BrowserToolResult>,
): BrowserActionHandler {
  return async (input, engine, operation, scans) => {
    if (!operation) throw new Error("Explicit browser operation context is required");
    return act(new PageHand(engine, operation, scans.of(operation)), input);
  };
}
