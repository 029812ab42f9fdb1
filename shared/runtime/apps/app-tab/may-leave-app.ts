import type { AppRuntime } from "../../app-runtime.ts";
import { confirmLeaving } from "../../browser/pages/confirm-leaving.ts";

/** Only the app's page itself knows whether something that was typed there would be lost. */
export async function mayLeaveApp(runtime: AppRuntime, tabId: string): Promise<boolean> {
  const asks = await runtime.appViews?.asksBeforeLeaving({ tabId });
  return !asks || confirmLeaving(runtime);
}
