import { action, compareStructural, observableRef, reaction, runInAction } from "mobx";
import type { SqlRow } from "../../../../sync/engine.ts";
import { selectThreadWindowMessages } from "../../../../sync/queries/messages.ts";
import type { DbClient } from "../../../ground/db/db-client.ts";
import { sameRows } from "../../../ground/db/query.ts";
import type { Disposer } from "../../../ground/stores/disposers.ts";
import { type ThreadMessage, toLocalMessageRow, toThreadMessages } from "../records/messages.ts";
import { turnsOfRootPage } from "./page-keys.ts";

/** What decides how a page is read. It is read anew when any of this changes. */
export interface PageConditions {
  /** The newest page also brings the messages that have no turn yet. */
  isNewest: boolean;
  status: "pending" | "ready" | "error" | null;
  /** Of these messages all segments are read. */
  expandedIds: string[];
  /** Counts the times that messages may have gone from any page. */
  cutCount: number;
  /** The same for messages that were deleted and are back. */
  returnCount: number;
}

export interface PageResult {
  messages: readonly ThreadMessage[];
  conditions: PageConditions;
}

/**
 * Reads one root page from the local tables. A live query runs again after every change of any
 * message, so an older page whose turns are all over is read once and then left alone.
 */
export class PageReader {
  @observableRef private accessor messages: readonly ThreadMessage[] = [];
  private rows: SqlRow[] = [];
  private stopQuery: Disposer | undefined;
  private readonly stopReaction: Disposer;

  constructor(
    private readonly db: DbClient,
    private readonly threadId: string,
    private readonly pageEnd: number,
    conditions: () => PageConditions,
    private readonly onResult: (result: PageResult) => void,
  ) {
    this.stopReaction = reaction(
      () => this.narrowed(conditions()),
      (current) => this.read(current),
      { fireImmediately: true, equals: compareStructural },
    );
  }

  stop() {
    this.stopReaction();
    this.stopQuery?.();
  }

  private narrowed(conditions: PageConditions): PageConditions {
    const isHere = (id: string) => this.messages.some((message) => message.id === id);
    return { ...conditions, expandedIds: conditions.expandedIds.filter(isHere) };
  }

  private read(conditions: PageConditions) {
    this.stopQuery?.();
    const turns = turnsOfRootPage(this.pageEnd);
    const query = selectThreadWindowMessages(this.threadId, turns, null, conditions.expandedIds);
    this.stopQuery = this.db.watchQuery(
      () => query,
      (rows) => this.deliver(rows, conditions),
      runInAction,
    );
  }

  @action private deliver(allRows: SqlRow[], conditions: PageConditions) {
    const { isNewest, status, expandedIds } = conditions;
    const rows = isNewest ? allRows : allRows.filter((row) => row.turn_order !== null);
    if (!sameRows(rows, this.rows)) this.messages = toThreadMessages(rows.map(toLocalMessageRow));
    this.rows = rows;

    const { messages } = this;
    const isOver = messages.some((row) => row.turn_order === this.pageEnd && row.turn_outcome);
    if (isOver && status === "ready" && !isNewest && expandedIds.length === 0) this.stopQuery?.();
    this.onResult({ messages, conditions });
  }
}
