import { randomUUID } from "node:crypto";
import type { SqlRow } from "#shared/sync/engine.ts";
import type { Row } from "#shared/sync/schema.ts";
import type { Clock } from "../contract.ts";
import type { Database } from "../database.ts";
import { Refusal } from "../refusal.ts";
import type { SyncedRows } from "../sync/synced-rows.ts";

/** A computer as one of its spaces sees it; in each it has browsers of its own. */
export interface BrowserPlace {
  spaceId: string;
  computerId: string;
}

type BrowserTable = "browser_profiles" | "browser_sessions" | "browser_windows" | "browser_tabs";
type Profile = Partial<Row<"browser_profiles">>;

export const builtIn = "tovane";
const cloudProvider = "kernel";

/** What clients call a browser whose name they don't know. */
const unnamed = "Browser";

/** The browsers of a space, as rows that members see and change. Those that the service makes up run nowhere. */
export class BrowserRows {
  constructor(
    private readonly database: Database,
    private readonly rows: SyncedRows,
    private readonly clock: Clock,
    private readonly pageUrl: string,
  ) {
    rows.onChange((write) => {
      const left = write?.table === "computer_space_memberships" && !write.after && write.before;
      if (left) this.forgetComputer(left);
    });
  }

  /** A session of the browser that the computer brings along, with one window. */
  openSession(place: BrowserPlace, id: string = randomUUID(), tabCount = 1): SqlRow {
    return this.database.transaction(() => {
      const profile = this.profileOn(place, builtIn, "Tovane browser");
      return this.openWindow(profile, id, tabCount);
    });
  }

  openCloudSession(spaceId: string, id: string, tabCount: number): SqlRow {
    return this.database.transaction(() => {
      const profile = this.profileOn({ spaceId, computerId: null }, cloudProvider, "Research");
      return this.openWindow(profile, id, tabCount);
    });
  }

  /** A session of the user's own browser, which waits until that is paired. */
  connect(place: BrowserPlace, browser: string): { profile: SqlRow; session: SqlRow } {
    return this.database.transaction(() => {
      const provider = /brave/i.test(browser) ? "brave" : "chrome";
      const name = browser === unnamed ? "Chrome" : browser;
      const profile = this.profileOn(place, provider, name);
      return { profile, session: this.addSession(profile, randomUUID()) };
    });
  }

  /** Answers the name of the browser, or null when nobody waits for it any longer. */
  pair(sessionId: string): string | null {
    const session = this.rows.read("browser_sessions", sessionId);
    const profile = this.rows.read("browser_profiles", session?.profile_id);
    if (!profile || session?.ended_at !== null) return null;
    this.writeControl(profile, "connected", null);
    return profile.name ?? unnamed;
  }

  disconnect(profile: SqlRow): void {
    this.database.transaction(() => {
      for (const session of this.below("browser_sessions", "profile_id", profile)) {
        if (session.ended_at === null) this.endSession(session);
      }
      this.writeControl(profile, "disconnected", "extension-ws-disconnected");
    });
  }

  endSession(session: SqlRow): void {
    this.database.transaction(() => {
      this.removeBelow("browser_tabs", "session_id", session);
      // The windows of a desktop program are still there, and open their next tab in the same session.
      const isReal = session.provider === builtIn && !session.url;
      if (!isReal) this.removeBelow("browser_windows", "session_id", session);
      this.write("browser_sessions", String(session.id), { ended_at: this.clock.now() });
    });
  }

  deleteProfile(profile: SqlRow): void {
    this.database.transaction(() => {
      for (const session of this.below("browser_sessions", "profile_id", profile)) {
        this.endSession(session);
        this.removeBelow("browser_windows", "session_id", session);
      }
      this.removeBelow("browser_sessions", "profile_id", profile);
      this.rows.write("browser_profiles", String(profile.id), null);
    });
  }

  /** Brings a tab to the front of its window. */
  focusTab({ id, window_id }: SqlRow): void {
    this.database.transaction(() => {
      for (const tab of this.below("browser_tabs", "window_id", { id: String(window_id) })) {
        const active = tab.id === id ? 1 : 0;
        if (tab.active !== active) this.write("browser_tabs", String(tab.id), { active });
      }
    });
  }

  write<Name extends BrowserTable>(table: Name, id: string, values: Partial<Row<Name>>): SqlRow {
    const now = this.clock.now();
    const before = this.rows.read(table, id) ?? { created_at: now };
    const row = { ...before, ...values, id, updated_at: now };
    this.rows.write(table, id, row);
    return row;
  }

  /** What the space does not have is refused. */
  require<Table extends BrowserTable>(table: Table, spaceId: string, id: string): Row<Table> {
    const row = this.rows.read(table, id);
    if (row?.space_id === spaceId) return row;
    throw new Refusal(404, "This is no longer there.");
  }

  /** What lies in the cloud has no computer. */
  private profileOn(
    { spaceId, computerId }: BrowserPlace | { spaceId: string; computerId: null },
    provider: string,
    name: string,
  ): Profile {
    const [known] = this.database.all(
      "SELECT * FROM browser_profiles WHERE space_id = ? AND computer_id IS ? AND provider = ?",
      [spaceId, computerId, provider],
    );
    if (known) return known;
    const isOurs = provider === builtIn || provider === cloudProvider;
    return this.write("browser_profiles", randomUUID(), {
      computer_id: computerId,
      space_id: spaceId,
      name,
      provider,
      provider_ref: provider === builtIn ? spaceId : null,
      proxy_state: "direct",
      automatic_verification_desired: 1,
      control_connection_state: isOurs ? "connected" : "disconnected",
      control_connection_reason: isOurs ? null : "extension-ws-disconnected",
      control_connection_updated_at: this.clock.now(),
    });
  }

  /** A new session of the profile, with one window. */
  private openWindow(profile: Profile, sessionId: string, tabCount: number): SqlRow {
    const { computer_id = null, space_id = null, provider = null } = profile;
    const session = this.addSession(profile, sessionId, { url: this.pageUrl, protocol: "iframe" });
    const shared = { session_id: sessionId, computer_id, space_id, incognito: 0 };
    const windowId = randomUUID();
    this.write("browser_windows", windowId, {
      ...shared,
      provider,
      provider_window_id: windowId,
      focused: 1,
      type: "normal",
      state: "normal",
    });
    for (let index = 0; index < tabCount; index++) {
      this.write("browser_tabs", randomUUID(), {
        ...shared,
        window_id: windowId,
        url: `${this.pageUrl}?page=${index + 1}`,
        title: `Page ${index + 1}`,
        active: index === 0 ? 1 : 0,
        index,
        pinned: 0,
      });
    }
    return session;
  }

  private addSession(profile: Profile, id: string, values: Partial<Row<"browser_sessions">> = {}) {
    return this.write("browser_sessions", id, {
      profile_id: profile.id,
      computer_id: profile.computer_id,
      space_id: profile.space_id,
      provider: profile.provider,
      started_at: this.clock.now(),
      ended_at: null,
      ...values,
    });
  }

  private writeControl(profile: SqlRow, state: string, reason: string | null) {
    this.write("browser_profiles", String(profile.id), {
      control_connection_state: state,
      control_connection_reason: reason,
      control_connection_updated_at: this.clock.now(),
    });
  }

  private forgetComputer({ space_id, computer_id }: SqlRow) {
    const sql = "SELECT id FROM browser_profiles WHERE space_id = ? AND computer_id = ?";
    const profiles = this.database.all(sql, [String(space_id), String(computer_id)]);
    for (const profile of profiles) this.deleteProfile(profile as SqlRow);
  }

  private removeBelow(table: BrowserTable, column: string, parent: SqlRow) {
    for (const { id } of this.below(table, column, parent)) {
      this.rows.write(table, String(id), null);
    }
  }

  private below(table: BrowserTable, column: string, { id }: SqlRow): SqlRow[] {
    const sql = `SELECT * FROM ${table} WHERE ${column} = ?`;
    return this.database.all(sql, [String(id)]) as SqlRow[];
  }
}
