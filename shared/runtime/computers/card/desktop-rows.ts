/*
 * Turns the live sessions of one computer into tree rows, and starts, opens and ends them. Rows
 * from the panel pass through toDesktopSession, and treeRows then adds the rows for a session in
 * the making, a new one or an empty list. The card supplies the id, the capabilities and whether
 * this is the current device, which decides between opening a tab and just asking for a session.
 * No session state is kept here: it is read from the card and its panel.
 */
import { t } from "@lingui/core/macro";
import { computed } from "mobx";
import type { DesktopTabConfig } from "../../../types/tab-config.ts";
import type { LiveSessionRow } from "../panel/panel-rows.ts";
import type { ComputerCard } from "./computer-card.ts";
import { inDesktopProgram } from "./in-desktop-program.ts";
import type { ComputerTreeRow, RowAction } from "./tree-row.ts";

/** A screen of a computer that can be watched. */
export interface DesktopSession {
  id: string;
  display: string | null;
  url: string | null;
  protocol: string | null;
  displayName: string | null;
  /** Whose screen it is, and its size. */
  displaySubtitle: string;
  hasViewableStream: boolean;
}

/** The live sessions of one computer. */
export class ComputerDesktopRows {
  constructor(private readonly card: ComputerCard) {}

  get isAvailable(): boolean {
    // Also false while the computer has reported no config.
    return this.card.config?.desktop.available ?? false;
  }

  get canCreateSession(): boolean {
    return this.card.config?.desktop.workspace.create ?? false;
  }

  @computed get sessions(): readonly DesktopSession[] {
    const { id, panel } = this.card;
    return panel.rows.liveSessionsByComputer.of(id).map(toDesktopSession);
  }

  get isCreating(): boolean {
    return this.card.panel.actions.sessions.isLiveSessionCreateInFlight(this.card.id);
  }

  get treeRows(): readonly ComputerTreeRow[] {
    const { canCreateSession, isCreating, sessions } = this;
    // An empty display name counts as none, so it too becomes "Live session".
    const rows: ComputerTreeRow[] = sessions.map((session) => ({
      id: session.id,
      icon: "active-dot",
      label: session.displayName || t`Live session`,
      sublabel: session.displaySubtitle,
      actions: this.actionsFor(session),
    }));
    // This row stands beside "New session", which stays in the list but is disabled until the
    // request is over.
    if (isCreating) {
      rows.push({
        id: "__creating_live_session__",
        icon: "monitor",
        label: t`Creating session…`,
        loading: true,
        disabled: true,
        actions: [],
      });
    }
    if (canCreateSession) {
      rows.push({
        id: "__create_live_session__",
        icon: "plus",
        label: t`New session`,
        tooltip: t`Start a new graphical live session on this computer`,
        disabled: isCreating,
        actions: [],
      });
    }
    // The list is empty when no session runs, none is being made and none can be made; a single
    // disabled row then takes its place.
    if (rows.length > 0) return rows;
    return [
      {
        id: "__empty_live_session__",
        icon: "monitor",
        label: t`No active sessions`,
        tooltip: t`Live sessions appear here when AI or a user starts one`,
        disabled: true,
        actions: [],
      },
    ];
  }

  /** The tab that opens starts the session. No screen is watched on itself, so here the session is all there is. */
  async createAndOpen(): Promise<void> {
    const { id: computerId, isCurrentDevice, label: computerLabel, panel } = this.card;
    // A second click while a request is in flight does nothing, so it makes no second session.
    if (this.isCreating) return;
    if (isCurrentDevice) await panel.actions.sessions.createLiveSession(computerId);
    else this.openTab({ type: "desktop", computerId, computerLabel });
  }

  open({ id: sessionId, display, url, protocol }: DesktopSession) {
    const { id: computerId, isCurrentDevice, label: computerLabel, panel } = this.card;
    // The row's menu has no "open" on this device, but a direct call still ends here, with a
    // message instead of a tab.
    if (isCurrentDevice) {
      panel.runtime.toast.error(t`You can't view this computer's live session from itself.`);
      return;
    }
    // Nulls of the row become undefined for the tab's optional fields, and a session without a
    // protocol is opened as "iframe".
    this.openTab({
      type: "desktop",
      computerId,
      computerLabel,
      sessionId,
      display: display ?? undefined,
      url: url ?? undefined,
      protocol: protocol ?? "iframe",
    });
  }

  close(sessionId: string): Promise<void> {
    return this.card.panel.actions.sessions.endLiveSession(this.card.id, sessionId);
  }

  private openTab(config: DesktopTabConfig) {
    inDesktopProgram(this.card.panel.runtime, ({ panes }) =>
      panes.navigation.openResource({ config }),
    );
  }

  private actionsFor({ hasViewableStream }: DesktopSession): readonly RowAction[] {
    const end = { id: "end-session", label: t`End session`, destructive: true };
    // Ending needs no stream, so "end-session" is offered in both cases.
    const canOpen = hasViewableStream && !this.card.isCurrentDevice;
    return canOpen ? [{ id: "open", label: t`Open` }, end] : [end];
  }
}

/**
 * A stream counts as viewable unless can_view is exactly 0, so a null there still allows opening.
 * The size is added only where there is a name or display to follow: "ada", ":1" and "800x600"
 * give "ada · :1 (800x600)", but a size alone gives an empty subtitle.
 */
function toDesktopSession(row: LiveSessionRow): DesktopSession {
  const { id, display, label, protocol, resolution, url, username } = row;
  const whose = [username, display].filter(Boolean).join(" · ");
  return {
    id,
    display,
    url,
    protocol,
    displayName: label,
    displaySubtitle: whose && resolution ? `${whose} (${resolution})` : whose,
    hasViewableStream: row.can_view !== 0,
  };
}
