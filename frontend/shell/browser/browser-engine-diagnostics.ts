import type { BrowserEngine } from "#platform/browser-engine/contract.ts";
import type { WebContents } from "#platform/desktop/contract.ts";
import type { EngineEvent, EngineTabStatus } from "#shared/types/browser-engine.ts";
import { isIncognito, type TabPlacement, type TabPlacements } from "./tab-placements.ts";

const MAX_BROWSER_DIAGNOSTIC_EVENTS = 200;

/** Some addresses are whole pictures. */
const longestText = 500;

type RecordedEvent = Omit<EngineEvent, "payload"> & { payload?: unknown };

export interface BrowserEngineDiagnostics {
  capturedAt: string;
  initialized: boolean;
  tabs: TabDiagnostics[];
  /** The oldest first. */
  events: RecordedEvent[];
}

interface TabDiagnostics extends Omit<EngineTabStatus, "url" | "title"> {
  /** Of an incognito tab neither is told. */
  url?: string;
  title?: string;
  windowId: string | null;
  spaceId: string | null;
  webContents: { destroyed: true } | LivePage;
}

interface LivePage {
  destroyed: false;
  id: number;
  url?: string;
  loading: boolean;
  loadingMainFrame: boolean;
  crashed: boolean;
  processId: number;
}

/** What the engine has done lately. It may be read by others than the user, so what pages know stays out of it. */
export class BrowserEngineRecord {
  private readonly events: RecordedEvent[] = [];

  recordBrowserEngineEvent({ payload, ...event }: EngineEvent, placement?: TabPlacement) {
    const isOpen = placement !== undefined && !isIncognito(placement);
    this.events.push(isOpen ? { ...event, payload: tellable({ ...event, payload }) } : event);
    if (this.events.length > MAX_BROWSER_DIAGNOSTIC_EVENTS) this.events.shift();
  }

  /** Asks no page anything. */
  async buildBrowserEngineDiagnostics(
    engine: BrowserEngine | null,
    placements: TabPlacements,
  ): Promise<BrowserEngineDiagnostics> {
    const listed = (await engine?.lifecycle.listTabs()) ?? { ok: true, value: [] };
    if (!listed.ok) throw new Error(listed.message);
    return {
      capturedAt: new Date().toISOString(),
      initialized: engine !== null,
      tabs: listed.value.map((status) => {
        const page = engine?.getView(status.browserTabId)?.page;
        return describeTab(status, placements.find(status.browserTabId), page);
      }),
      events: this.events.map((event) => ({ ...event })),
    };
  }
}

function describeTab(
  { url, title, ...status }: EngineTabStatus,
  placement: TabPlacement | undefined,
  page: WebContents | undefined,
): TabDiagnostics {
  const isOpen = placement !== undefined && !isIncognito(placement);
  return {
    ...status,
    ...(isOpen && { url, title }),
    windowId: placement?.shellWindow.id ?? null,
    spaceId: placement?.spaceId ?? null,
    webContents:
      !page || page.isDestroyed()
        ? { destroyed: true }
        : {
            destroyed: false,
            id: page.id,
            ...(isOpen && { url: page.getURL() }),
            loading: page.isLoading(),
            loadingMainFrame: page.isLoadingMainFrame(),
            crashed: page.isCrashed(),
            processId: page.getOSProcessId(),
          },
  };
}

function tellable({ type, payload }: Pick<EngineEvent, "type" | "payload">): unknown {
  // Our scripts in a page may have seen a password.
  if (type === "tab_message") return { type: Object(payload).message.type };
  if (!payload) return payload;
  const shorten = (name: string, value: unknown) => {
    if (name === "history") return undefined;
    return typeof value === "string" ? value.slice(0, longestText) : value;
  };
  return JSON.parse(JSON.stringify(payload, shorten));
}
