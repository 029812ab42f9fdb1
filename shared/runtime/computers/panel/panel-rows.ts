/*
 * Offers the synced rows of the open space grouped by the column they are looked up by. Readers go
 * down step by step: a computer's id gives its browser profiles, a profile's id its sessions, and
 * a session's id its windows and tabs. Some tables are followed here through `SpaceRows`, while
 * terminals, profiles and tabs come from `computerSettings`, which holds them already.
 */
import type { SqlRow } from "../../../sync/engine.ts";
import { selectActiveAppRuntimes } from "../../../sync/queries/apps.ts";
import { selectBrowserWindows, selectOpenBrowserSessions } from "../../../sync/queries/browser.ts";
import { selectLiveSessions } from "../../../sync/queries/computers.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { SpaceRows } from "../../ground/sync/space-rows.ts";
import type {
  BrowserProfileRow,
  BrowserTabRow,
  TerminalSessionRow,
} from "../list/computer-settings-store.ts";
import { GroupedRows } from "./grouped-rows.ts";

/**
 * Like the row types below, a promise about the columns that the query selects. Nothing checks it
 * when the program runs, so type and query have to change together.
 */
export type LiveSessionRow = SqlRow & {
  id: string;
  computer_id: string;
  source_kind: string | null;
  display: string | null;
  resolution: string | null;
  username: string | null;
  label: string | null;
  url: string | null;
  protocol: string | null;
};

export type AppComponentRow = SqlRow & {
  id: string;
  drive_item_id: string;
  app_name: string | null;
  component_name: string;
  component_type: string;
  mode: string;
  /**
   * Rows with null land in a group under the text "null", as `GroupedRows` turns each key into a
   * string.
   */
  computer_id: string | null;
  desired_state: string;
  observed_state: string | null;
};

export type BrowserSessionRow = SqlRow & {
  id: string;
  profile_id: string;
  url: string | null;
  protocol: string | null;
};

export type BrowserWindowRow = SqlRow & { id: string; session_id: string; title: string | null };

/** What runs on the computers of the open space, as synced. Each table is followed once it is read. */
export class PanelRows {
  readonly terminalsByComputer: GroupedRows<TerminalSessionRow>;
  readonly liveSessionsByComputer: GroupedRows<LiveSessionRow>;
  readonly appComponentsByComputer: GroupedRows<AppComponentRow>;
  readonly profilesByComputer: GroupedRows<BrowserProfileRow>;
  /** The sessions that have not ended. */
  readonly browserSessionsByProfile: GroupedRows<BrowserSessionRow>;
  readonly windowsBySession: GroupedRows<BrowserWindowRow>;
  readonly tabsBySession: GroupedRows<BrowserTabRow>;
  /**
   * Only the tables created here, which `close` therefore has to end.
   */
  private readonly tables: SpaceRows[] = [];

  constructor(runtime: AppRuntime) {
    const { computerSettings } = runtime;
    // The caller names the row type, and the cast below takes its word for it; `select` has to
    // deliver those columns.
    const follow = <Row extends SqlRow>(select: ConstructorParameters<typeof SpaceRows>[1]) => {
      const table = new SpaceRows(runtime, select);
      this.tables.push(table);
      // Returns a function, not the rows, so that they are read inside the computed groups, which
      // then follow later changes.
      return () => table.rows as readonly Row[];
    };
    this.terminalsByComputer = new GroupedRows(
      () => computerSettings.terminalSessions,
      "computer_id",
    );
    this.liveSessionsByComputer = new GroupedRows(follow(selectLiveSessions), "computer_id");
    this.appComponentsByComputer = new GroupedRows(follow(selectActiveAppRuntimes), "computer_id");
    this.profilesByComputer = new GroupedRows(
      () => computerSettings.browserProfiles,
      "computer_id",
    );
    this.browserSessionsByProfile = new GroupedRows(
      follow(selectOpenBrowserSessions),
      "profile_id",
    );
    this.windowsBySession = new GroupedRows(follow(selectBrowserWindows), "session_id");
    this.tabsBySession = new GroupedRows(() => computerSettings.browserTabs, "session_id");
  }

  close() {
    // Leaves the rows of `computerSettings` alone, as they belong to that store.
    for (const table of this.tables) table.close();
  }
}
