import type { AppRuntime } from "#shared/runtime/app-runtime.ts";
import { WebAppRuntime } from "#shared/runtime/web/web-app-runtime.ts";

/** The runtime of this page. Every module of the page reads this one. */
export const runtime: AppRuntime = new WebAppRuntime({
  loadSyncEngine: () => import("#platform/sync-engine/page/engine.ts"),
  importAnalyticsSdk: () => import("#platform/analytics/sdk.ts"),
});
