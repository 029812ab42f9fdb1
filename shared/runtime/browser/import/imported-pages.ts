import { t } from "@lingui/core/macro";
import type {
  BrowserImportCount,
  BrowserImportCounts,
  BrowserImportRun,
  ImportedTab,
} from "../../../types/browser-import.ts";
import type { ImportedCookie } from "../../../types/other-browsers.ts";
import type {} from "../../../types/shell-bridge.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { failureText } from "../../ground/api/failure-text.ts";
import { openForLater } from "../pages/open-for-later.ts";

/** A scan only counts what an import would bring. */
type Step = "scan" | "import";

/** Cookies and tabs live in the browser of this device, where the service has no place. Answers all counts. */
export async function bringPages(
  step: Step,
  runtime: AppRuntime,
  { spaceId, partition }: { spaceId: string; partition: string },
  { cookies, counts, tabs }: BrowserImportRun,
): Promise<BrowserImportCounts> {
  const found = { ...counts };
  if (cookies.length > 0) {
    found.cookies = { ...counts.cookies, ...(await bringCookies(step, partition, cookies)) };
  }
  if (tabs.length > 0) found.tabs = bringTabs(step, runtime, spaceId, tabs);
  return found;
}

async function bringCookies(
  step: Step,
  partition: string,
  cookies: ImportedCookie[],
): Promise<BrowserImportCount> {
  try {
    const bridge = globalThis.window?.tovane?.browserImport;
    if (!bridge) throw new Error(t`Cookies need the desktop program.`);
    if (step === "scan") return await bridge.scanCookies(partition, cookies);
    return await bridge.importCookies(partition, cookies);
  } catch (error) {
    return { imported: 0, skipped: 0, error: failureText(error) };
  }
}

/** Pages that are open already do not open twice. */
function bringTabs(
  step: Step,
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
  if (step === "import") {
    for (const { url, title } of missing) openForLater(runtime, { url, title });
  }
  return { imported: missing.length, skipped: tabs.length - missing.length };
}
