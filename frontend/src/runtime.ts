import type { AppRuntime } from "#shared/runtime/app-runtime.ts";
import { WebAppRuntime } from "#shared/runtime/platforms/web/web-app-runtime.ts";

// A browser never downloads what only the desktop program needs.
const Runtime = globalThis.window?.tovane?.accounts
  ? (await import("#shared/runtime/platforms/desktop/desktop-app-runtime.ts")).DesktopAppRuntime
  : WebAppRuntime;

/** The runtime of this page. Every module of the page reads this one. */
export const runtime: AppRuntime = new Runtime({
  loadSyncEngine: () => import("#platform/sync-engine/page/engine.ts"),
  importAnalyticsSdk: () => import("#platform/analytics/sdk.ts"),
});
