import { z } from "zod";
import {
  type ComputerToService,
  type CurrentDeviceSnapshot,
  findBrowserMethod,
} from "#shared/types/computer-line.ts";
import { noBrowserRuns } from "#shared/types/failure-codes.ts";
import { type Methods, method } from "./calls.ts";
import type { ProgramLine } from "./lines/program-line.ts";

const place = z.object({ browserTabId: z.string().optional(), spaceId: z.string().optional() });

const openTab = z.object({
  browserTabId: z.string(),
  sessionId: z.string(),
  url: z.string().optional(),
  /** A desktop program of an earlier version does not tell it. */
  browserWindowId: z.string().optional(),
});
const openTabs = z.object({ ok: z.literal(true), value: z.array(openTab) });

type OpenTab = z.infer<typeof openTab>;

/** The browsers of this device: its desktop programs, each with the web pages of its windows. */
export class DeviceBrowsers {
  /** A browser whose last tab has closed is in no list any more. */
  private readonly sessionIds = new Set<string>();
  private tabs: OpenTab[] = [];

  constructor(
    private readonly getPrograms: () => ProgramLine[],
    private readonly tellService: (message: ComputerToService) => void,
    private readonly onTabs: () => void,
  ) {}

  get state(): CurrentDeviceSnapshot["browser"] {
    const windowIds = new Set(this.tabs.map(({ browserWindowId }) => browserWindowId));
    const windows = [...windowIds].map((browserWindowId) => {
      const tabs = this.tabs.filter((tab) => tab.browserWindowId === browserWindowId);
      return {
        browserWindowId,
        tabs: tabs.map(({ browserTabId, url }) => ({ browserTabId, url })),
      };
    });
    return { status: "available", windows };
  }

  methods(): Methods {
    return {
      "browser.*": async (params, { method, signal }) => {
        const program = await this.find(place.parse(params), signal);
        if (!program) throw new Error(noBrowserRuns);
        return program.call(method, params as object, signal);
      },
      "computer.reconcileState": method(z.object({}), async () => {
        await this.reportTabs();
        return { success: true };
      }),
    };
  }

  /** Tells the service which tabs are open. Says nothing unless all programs do, since it forgets the others. */
  async reportTabs() {
    const lists = await Promise.all(this.getPrograms().map(listTabs));
    if (lists.includes(null)) return;
    const tabs = lists.flatMap((list) => list ?? []);
    for (const { sessionId } of tabs) this.sessionIds.add(sessionId);
    const sessions = [...this.sessionIds].map((id) => {
      const tabIds = tabs.filter(({ sessionId }) => sessionId === id);
      return { id, tabIds: tabIds.map(({ browserTabId }) => browserTabId) };
    });
    if (sessions.length > 0) this.tellService({ type: "browser-tabs", sessions });
    this.tabs = tabs;
    this.onTabs();
  }

  /** The program that has the tab, else one that shows the space. */
  private async find(wanted: z.infer<typeof place>, signal: AbortSignal) {
    const programs = this.getPrograms();
    const answers = await Promise.all(
      programs.map((program) => program.call(findBrowserMethod, wanted, signal).catch(() => null)),
    );
    return programs[answers.indexOf("tab")] ?? programs[answers.indexOf("space")];
  }
}

/** Null for a program that can't tell. */
async function listTabs(program: ProgramLine) {
  const answer = await program.call("browser.engine.lifecycle.list", {}).catch(() => null);
  return openTabs.safeParse(answer).data?.value ?? null;
}
