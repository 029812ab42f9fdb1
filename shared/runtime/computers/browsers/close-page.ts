/*
 * Finds a page by its id in the engine's list of open tabs, then asks the engine to destroy it
 * under the identity found there.
 */
import type { BrowserResult, EngineTabStatus } from "../../../types/browser-engine.ts";

type Call = <Result>(method: string, params: object) => Promise<Result>;

/** Closes a page of a device, whichever of its windows has it. Answers false when none does. */
export async function closePage(call: Call, browserTabId: string): Promise<boolean> {
  const open = await call<BrowserResult<EngineTabStatus[]>>("browser.engine.lifecycle.list", {});
  const tab = open.ok && open.value.find((one) => one.browserTabId === browserTabId);
  if (!tab) return false;
  const { sessionId, profileId, navigationGeneration } = tab;
  const identity = { browserTabId, sessionId, profileId, navigationGeneration };
  const operationId = crypto.randomUUID();
  const closed = await call<BrowserResult>("browser.engine.lifecycle.destroy", {
    ...identity,
    operationId,
  });
  // The tab may go away between the two calls. The page is closed then as well, so this code
  // counts as success, while other refusals throw.
  if (!closed.ok && closed.code !== "tab_not_found") throw new Error(closed.message);
  return true;
}
