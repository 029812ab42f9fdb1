import { randomUUID } from "node:crypto";
import type { SqlRow } from "#shared/sync/engine.ts";
import { obstacleToCaller } from "../computers/current-caller.ts";
import type { ServiceParts } from "../parts.ts";
import { Refusal } from "../refusal.ts";
import { builtIn } from "./browser-rows.ts";

/** The browsers that are more than rows: those of desktop programs, whose pages write their rows themselves. */
export class DesktopBrowsers {
  constructor(
    private readonly parts: Pick<
      ServiceParts,
      "browsers" | "connectedComputers" | "database" | "rows"
    >,
  ) {
    parts.rows.onChange((write) => {
      if (!write?.after || write.before) return;
      if (write.table === "browser_sessions") this.removeMadeUp(write.after);
      if (write.table === "browser_tabs") this.reopenSession(write.after);
    });
  }

  /** The computer has told all tabs that are open in these sessions. */
  removeClosedTabs(computerId: string, sessions: { id: string; tabIds: string[] }[]): void {
    const { database, rows } = this.parts;
    const sql = "SELECT id FROM browser_tabs WHERE session_id = ? AND computer_id = ?";
    database.transaction(() => {
      for (const { id: sessionId, tabIds } of sessions) {
        const known = database.all(sql, [sessionId, computerId]).map(({ id }) => String(id));
        for (const id of known) if (!tabIds.includes(id)) rows.write("browser_tabs", id, null);
      }
    });
  }

  /** Shows the page of a tab in its window, if there is one. */
  async focusPage(tab: SqlRow): Promise<void> {
    const { connectedComputers, rows } = this.parts;
    const line = connectedComputers.find(String(tab.computer_id));
    if (!line || obstacleToCaller()) return;
    const sessionId = String(tab.session_id);
    const params = {
      browserTabId: String(tab.id),
      sessionId,
      profileId: String(rows.read("browser_sessions", sessionId)?.profile_id),
      operationId: randomUUID(),
      navigationGeneration: 0,
      spaceId: String(tab.space_id),
    };
    const answer = await line.call("browser.engine.lifecycle.focus", params).catch(() => null);
    if (answer?.ok === false && answer.code !== "tab_not_found") {
      throw new Refusal(409, answer.message);
    }
  }

  /** Until a desktop program has opened a page, "New session" has made up browsers of its computer. */
  private removeMadeUp({ computer_id, provider, space_id, url }: SqlRow) {
    if (provider !== builtIn || !computer_id || url) return;
    const { browsers, database } = this.parts;
    const madeUp = database.all(
      `SELECT * FROM browser_profiles
       WHERE space_id = ? AND computer_id = ? AND provider = ? AND id IN (
         SELECT profile_id FROM browser_sessions GROUP BY profile_id HAVING count(*) = count(url))`,
      [String(space_id), String(computer_id), builtIn],
    );
    for (const profile of madeUp) browsers.deleteProfile(profile as SqlRow);
  }

  /** A browser has one session for good. Whoever has ended it may open a page there again. */
  private reopenSession({ session_id }: SqlRow) {
    const session = this.parts.rows.read("browser_sessions", String(session_id));
    if (session?.provider !== builtIn || session.ended_at === null) return;
    this.parts.browsers.write("browser_sessions", String(session_id), { ended_at: null });
  }
}
