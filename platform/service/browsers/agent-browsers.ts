import { randomUUID } from "node:crypto";
import { browserProfileIds } from "#shared/sync/browser-profile-id.ts";
import { deterministicUuid } from "#shared/sync/deterministic-uuid.ts";
import {
  type BrowserResult,
  type EngineTabStatus,
  holdsTypedText,
} from "#shared/types/browser-engine.ts";
import type { JsonRecord } from "#shared/types/chat.ts";
import type { ClientToolInvocation, ClientToolResult } from "#shared/types/realtime.ts";
import { completeWebAddress } from "#shared/url/web-address.ts";
import { flatInput } from "../ai-safety/call-fields.ts";
import type { ComputerLine } from "../computers/computer-line.ts";
import { obstacleToCaller } from "../computers/current-caller.ts";
import { computerOf } from "../computers/refusals.ts";
import type { ServiceParts } from "../parts.ts";
import { failureForAgent } from "../refusal.ts";
import { builtIn } from "./browser-rows.ts";

export interface ToolUser {
  spaceId: string;
  userId: string;
  /** The id of the computer on which they have written the message, if it was one. */
  sitsAt?: unknown;
  /** Whether the agent may use a computer; left out, it has all. */
  hasComputer?(computerId: string): boolean;
}

/** Tells the program whom to keep from its own pages. */
const isByAgent = true;

type Act = (user: ToolUser, input: JsonRecord, signal?: AbortSignal) => Promise<ClientToolResult>;

/** A device whose program answers, and the profile that the user has there. */
interface Device {
  line: ComputerLine;
  profileId: string;
  sessionId: string;
}

const programIsClosed =
  "There is no browser: the desktop program is not open on any device of the user that you can use. It runs on Linux only. Ask the user to open it there, and try again.";

/** The agent's tool "browser". Most of it a page of the desktop program does; tabs are opened and closed from here. */
export class AgentBrowsers {
  private readonly acts: ReadonlyMap<unknown, Act> = new Map<unknown, Act>([
    ["sessions", (user) => this.listTabs(user)],
    ["tab_open", (user, input, signal) => this.openTab(user, input, signal)],
    ["tab_close", (user, input) => this.closeTab(user, input)],
  ]);

  constructor(
    private readonly parts: Pick<
      ServiceParts,
      "browsers" | "computers" | "connectedComputers" | "rows" | "tools"
    >,
  ) {}

  /** Whether the user has the program open on a device that the agent of this turn may use. It learns by a call which space that shows. */
  isThereFor(user: ToolUser): boolean {
    return obstacleToCaller() === null && this.isProgramOpenFor(user);
  }

  /** Whatever goes wrong is the result, in words for the agent. */
  async call(
    user: ToolUser,
    request: ClientToolInvocation,
    signal?: AbortSignal,
  ): Promise<ClientToolResult> {
    const input = flatInput(request.input);
    if (request.toolName === "browser") {
      const obstacle = obstacleToCaller();
      if (obstacle) return failure(`The browser can't be reached. ${obstacle}`);
      const act = this.acts.get(input.action);
      if (act) return act(user, input, signal).catch(failureForAgent);
    }
    const computerId = this.computerFor(user, input);
    if (!computerId) return this.noBrowserFor(user);
    const { spaceId, userId } = user;
    const { tools } = this.parts;
    const result = await tools
      .call(spaceId, computerId, request, { userId, signal })
      .catch(failureForAgent);
    await this.noteAddress(user, computerId, input).catch(() => {});
    return result;
  }

  /** Where the call has led its page, for the rules of the next one. While no window shows a tab, nobody else tells. */
  private async noteAddress(
    { spaceId }: ToolUser,
    computerId: string,
    { browserTabId }: JsonRecord,
  ) {
    const { browsers, connectedComputers, rows } = this.parts;
    const line = connectedComputers.find(computerId);
    const limits = { timeoutMs: 5000 };
    const listed = await line?.call("browser.engine.lifecycle.list", { spaceId }, limits);
    const tab = listed?.ok && listed.value.find((open) => open.browserTabId === browserTabId);
    const row = tab && rows.read("browser_tabs", tab.browserTabId);
    if (!row || row.url === tab.url) return;
    browsers.write("browser_tabs", tab.browserTabId, { url: tab.url, title: tab.title });
  }

  private isProgramOpenFor({ userId, hasComputer = () => true }: ToolUser): boolean {
    const { connectedComputers, tools } = this.parts;
    return connectedComputers.all.some(
      ({ computerId }) => hasComputer(computerId) && tools.isUsedBy(userId, computerId),
    );
  }

  private noBrowserFor(user: ToolUser): ClientToolResult {
    if (!this.isProgramOpenFor(user)) return failure(programIsClosed);
    const name = this.parts.rows.read("spaces", user.spaceId)?.name;
    return failure(
      `There is no browser: the desktop program is open, but no window of the user shows the space "${name}". Ask the user to go to this space there, and try again.`,
    );
  }

  /** On which a page can carry out the call. */
  private computerFor(user: ToolUser, input: JsonRecord): string | undefined {
    const { spaceId, userId, hasComputer = () => true } = user;
    const { connectedComputers, rows, tools } = this.parts;
    const row = rows.read("browser_tabs", String(input.browserTabId ?? ""));
    const named = input.computerId ?? (row?.space_id === spaceId ? row.computer_id : undefined);
    const all = connectedComputers.all.map(({ computerId }) => computerId);
    return [...(named ? [String(named)] : []), ...all].find(
      (id) => hasComputer(id) && tools.userOf(spaceId, id, userId) !== undefined,
    );
  }

  private async listTabs(user: ToolUser): Promise<ClientToolResult> {
    const devices = await this.devicesOf(user);
    if (devices.length === 0) return this.noBrowserFor(user);
    const lines = devices.flatMap(({ line: { computerId }, tabs }) => {
      const name = this.parts.computers.nameIn(user.spaceId, computerId) ?? computerId;
      return tabs.map(
        ({ browserTabId, title, url }) => `${browserTabId} "${title}" ${url} (on ${name})`,
      );
    });
    return success(lines.join("\n") || 'No page is open. "tab_open" opens one.');
  }

  private async openTab(
    user: ToolUser,
    input: JsonRecord,
    signal?: AbortSignal,
  ): Promise<ClientToolResult> {
    const url = completeWebAddress(String(input.url ?? "").trim());
    if (!url) return failure('Give a web address as "url", such as "https://example.com".');
    const devices = await this.devicesOf(user);
    if (devices.length === 0) return this.noBrowserFor(user);
    const ids = devices.map(({ line }) => line.computerId);
    // A model may name none by an empty text.
    const computerId = input.computerId || (ids.find((id) => id === user.sitsAt) ?? ids[0]);
    const device = devices.find(({ line }) => line.computerId === computerId);
    if (!device) return failure('This computer has no browser. Leave "computerId" out.');
    const { line, profileId, sessionId } = device;
    const { spaceId } = user;
    const browserTabId = randomUUID();
    const names = { browserTabId, sessionId, profileId, spaceId, navigationGeneration: 0 };
    const page = { ...names, operationId: randomUUID(), input: { url }, isByAgent };
    const place = readValue(await line.call("browser.product.tab.prepare", page, { signal }));
    const status = readValue(await line.call("browser.engine.lifecycle.create", page, { signal }));
    this.writeRows(device, user, place.browserWindowId, status);
    const show = `Show it to the user by the tool "tab": {"action": "open", "type": "browser", "browserTabId": "${browserTabId}"}`;
    return success(JSON.stringify({ browserTabId, url: status.url, next: show }));
  }

  private async closeTab(
    user: ToolUser,
    { browserTabId, discard }: JsonRecord,
  ): Promise<ClientToolResult> {
    const devices = await this.devicesOf(user);
    if (devices.length === 0) return this.noBrowserFor(user);
    for (const { line, tabs } of devices) {
      const tab = tabs.find((open) => open.browserTabId === browserTabId);
      if (!tab) continue;
      const { sessionId, profileId, navigationGeneration, title, url } = tab;
      const identity = { sessionId, profileId, navigationGeneration, operationId: randomUUID() };
      const { spaceId } = user;
      const named = { ...identity, browserTabId: tab.browserTabId, spaceId, isByAgent };
      // The user may have written there.
      const asked =
        discard === true ? null : await line.call("browser.engine.page.asksBeforeLeaving", named);
      if (asked?.ok && asked.value) return failure(holdsTypedText);
      const closed = await line.call("browser.engine.lifecycle.destroy", named);
      if (!closed.ok) return failure(closed.message);
      this.parts.rows.write("browser_tabs", tab.browserTabId, null);
      return success(`Closed "${title}" ${url}`);
    }
    return failure(
      `There is no browser tab ${browserTabId}. Action "sessions" lists the open ones.`,
    );
  }

  /** Devices on which a window of the user shows the space, with the user's pages there. Others may use them too. */
  private async devicesOf({ spaceId, userId, hasComputer = () => true }: ToolUser) {
    const { connectedComputers, tools } = this.parts;
    const own = connectedComputers.all.filter(
      ({ computerId }) =>
        hasComputer(computerId) &&
        tools.userOf(spaceId, computerId, userId) !== undefined &&
        computerOf(this.parts, spaceId, computerId),
    );
    const found = await Promise.all(
      own.map(async (line) => {
        const deviceId = this.parts.rows.read("computers", line.computerId)?.device_id;
        const ids = browserProfileIds(userId, String(deviceId), spaceId);
        // A program without a window for the space has no browser for it.
        const listed = await line
          .call("browser.engine.lifecycle.list", { spaceId, isByAgent })
          .catch(() => null);
        if (!listed?.ok) return [];
        const tabs = listed.value.filter(({ profileId }) => profileId === ids.profileId);
        return [{ line, ...ids, tabs }];
      }),
    );
    return found.flat();
  }

  /** As the program writes them for the tabs that it shows itself. */
  private writeRows(
    { line: { computerId }, profileId, sessionId }: Device,
    { spaceId }: ToolUser,
    browserWindowId: string,
    { browserTabId, title, url }: EngineTabStatus,
  ) {
    const { browsers, rows } = this.parts;
    const shared = { computer_id: computerId, space_id: spaceId };
    const parents = { ...shared, provider: builtIn };
    const windowId = deterministicUuid(sessionId, browserWindowId);
    if (!rows.read("browser_profiles", profileId)) {
      const name = "Tovane browser";
      browsers.write("browser_profiles", profileId, { ...parents, name, provider_ref: spaceId });
    }
    if (!rows.read("browser_sessions", sessionId))
      browsers.write("browser_sessions", sessionId, { ...parents, profile_id: profileId });
    if (!rows.read("browser_windows", windowId)) {
      const window = { session_id: sessionId, provider_window_id: browserWindowId, type: "normal" };
      browsers.write("browser_windows", windowId, { ...parents, ...window, incognito: 0 });
    }
    browsers.write("browser_tabs", browserTabId, {
      ...shared,
      session_id: sessionId,
      window_id: windowId,
      provider_tab_id: browserTabId,
      url,
      title,
      incognito: 0,
      pinned: 0,
    });
  }
}

function success(content: string): ClientToolResult {
  return { content, isError: false };
}

function failure(content: string): ClientToolResult {
  return { content, isError: true };
}

function readValue<Value>(result: BrowserResult<Value>): Value {
  if (result.ok) return result.value;
  throw new Error(result.message);
}
