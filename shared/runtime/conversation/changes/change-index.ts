import { action, computed, observable, observableRef } from "mobx";
import { groupRows, keepUnchanged, RowGroups } from "./row-groups.ts";
import { changeDisplayPath, type TurnChange, type TurnChangePath } from "./turn-change.ts";

/**
 * The changes of a space, sorted once for each delivery: a question about one message costs the same
 * in a space of any size, and a delivery draws only those messages again that it concerns.
 */
export class ChangeIndex {
  /** Oldest first, as are the paths and every group. */
  @observableRef accessor changes: readonly TurnChange[] = [];
  @observableRef accessor paths: readonly TurnChangePath[] = [];

  readonly changeById = observable.map<string, TurnChange>({}, { deep: false });
  readonly changesOfMessage = new RowGroups<TurnChange>((change) => change.messageId);
  readonly changesOfThread = new RowGroups<TurnChange>((change) => change.threadId);
  readonly pathsOfChange = new RowGroups<TurnChangePath>((row) => row.turnChangeId);
  readonly pathsOfMessage = new RowGroups<TurnChangePath>((row) => row.messageId);
  readonly pathsOfThread = new RowGroups<TurnChangePath>((row) => row.threadId);

  @action setChanges(changes: readonly TurnChange[]) {
    this.changes = keepUnchanged(this.changes, changes);
    this.changeById.replace(new Map(this.changes.map((change) => [change.id, change])));
    for (const groups of [this.changesOfMessage, this.changesOfThread])
      groups.replace(this.changes);
  }

  @action setPaths(paths: readonly TurnChangePath[]) {
    this.paths = keepUnchanged(this.paths, paths);
    for (const groups of [this.pathsOfChange, this.pathsOfMessage, this.pathsOfThread]) {
      groups.replace(this.paths);
    }
  }

  /** Every row of a file, in whichever turn and thread. */
  pathsOfFile(containerId: string | null | undefined, path: string): TurnChangePath[] {
    const rows = this.byPath.get(path) ?? [];
    return rows.filter((row) => row.containerId === (containerId ?? undefined));
  }

  /** The newest row of a file among those of a message. */
  pathOfMessage(
    messageId: string,
    containerId: string | undefined,
    displayPath: string,
  ): TurnChangePath | undefined {
    return this.pathsOfMessage
      .get(messageId)
      .findLast((row) => row.containerId === containerId && changeDisplayPath(row) === displayPath);
  }

  /** Made when somebody asks, which is rare. */
  @computed({ keepAlive: true }) private get byPath(): Map<string, TurnChangePath[]> {
    return groupRows(this.paths, (row) => row.path);
  }
}
