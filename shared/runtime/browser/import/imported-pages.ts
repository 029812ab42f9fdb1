import { t } from "@lingui/core/macro";
import type { BrowserImportCount, ImportedTab } from "../../../types/browser-import.ts";
import type { ImportedCookie } from "../../../types/other-browsers.ts";
import type {} from "../../../types/shell-bridge.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { failureText } from "../../ground/api/failure-text.ts";
import { openForLater } from "../pages/open-for-later.ts";

// The service has no place for these: they live in the browser of this device.

export async function bringCookies(
  partition: string,
  cookies: ImportedCookie[],
): Promise<BrowserImportCount> {
  try {
    const bridge = globalThis.window?.tovane?.browserImport;
    if (!bridge) throw new Error(t`Cookies need the desktop program.`);
    return await bridge.importCookies(partition, cookies);
  } catch (error) {
    return { imported: 0, skipped: 0, error: failureText(error) };
  }
}

/** Those that are open already do not open twice. */
export function openImportedTabs(
  runtime: AppRuntime,
  spaceId: string,
  tabs: readonly ImportedTab[],
): BrowserImportCount {
  const { panes, space } = runtime;
  if (space.currentSpaceId !== spaceId) {
    return { imported: 0, skipped: 0, error: t`Another space was open by the end of the import.` };
  }
  const open = new Set(panes.work.tabs.tabsOfType("browser").map(({ url }) => url));
  const missing = tabs.filter(({ url }) => !open.has(url));
  for (const { url, title } of missing) openForLater(runtime, { url, title });
  return { imported: missing.length, skipped: tabs.length - missing.length };
}
