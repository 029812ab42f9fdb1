import { plural, t } from "@lingui/core/macro";
import { formatList } from "../../../locale/lists.ts";
import type { ChangeIndex } from "./change-index.ts";
import { groupRows } from "./row-groups.ts";
import type { TurnChange, TurnChangePath } from "./turn-change.ts";

/** The work that an undo would throw away with the change that it is meant for. */
export interface LaterChangesWarning {
  paths: string[];
  laterMessageIds: string[];
  otherThreadIds: string[];
}

export function distinct<Value>(values: readonly Value[]): Value[] {
  return [...new Set(values)];
}

/** The messages of a thread that have changed files, by the time of their first change. */
export function messageOrder(index: ChangeIndex, threadId: string): string[] {
  const records = [...index.changesOfThread.get(threadId), ...index.pathsOfThread.get(threadId)];
  const byTime = records.sort((a, b) => a.createdAt - b.createdAt);
  return distinct(byTime.map((record) => record.messageId));
}

/** The rows that later turns of the thread, and other threads, have for some files of a change. */
export function overlappingRows(
  index: ChangeIndex,
  change: TurnChange,
  paths: readonly string[],
): TurnChangePath[] {
  const order = messageOrder(index, change.threadId);
  const place = order.indexOf(change.messageId);
  const later = new Set(place < 0 ? [] : order.slice(place + 1));
  const ownRows = groupRows(index.pathsOfChange.get(change.id), (row) => row.path);
  return paths
    .flatMap((path) => index.pathsOfFile(ownRows.get(path)?.[0]?.containerId, path))
    .filter((row) => row.status !== "restored" && row.turnChangeId !== change.id)
    .filter((row) => row.threadId !== change.threadId || later.has(row.messageId));
}

export function warningFor(
  { threadId }: TurnChange,
  overlapping: readonly TurnChangePath[],
): LaterChangesWarning | null {
  if (overlapping.length === 0) return null;
  const later = overlapping.filter((row) => row.threadId === threadId);
  return {
    paths: distinct(overlapping.map((row) => row.path)),
    laterMessageIds: distinct(later.map((row) => row.messageId)),
    otherThreadIds: distinct(overlapping.map((row) => row.threadId)).filter(
      (id) => id !== threadId,
    ),
  };
}

export function undoQuestion(fileCount: number): string {
  return plural(fileCount, { one: "Undo # file?", other: "Undo # files?" });
}

export function restoreWarningText(
  paths: readonly string[],
  laterTurnCount: number,
  threadTitles: readonly string[],
): string {
  if (threadTitles.length === 0) {
    if (laterTurnCount === 0) return undoQuestion(paths.length);
    return plural(laterTurnCount, {
      one: "This will discard changes from # later turn",
      other: "This will discard changes from # later turns",
    });
  }
  const fileList = formatList(paths.map((path) => path.slice(path.lastIndexOf("/") + 1)));
  const threadList = formatList(threadTitles);
  if (laterTurnCount === 0) return t`Undoing ${fileList} will discard changes in ${threadList}.`;
  return t`Undoing ${fileList} will discard ${plural(laterTurnCount, {
    one: "# later turn",
    other: "# later turns",
  })} in this thread and changes in ${threadList}.`;
}

/** For an undo or a redo of whole turns, which the service has not carried out. */
export function newerTextText(
  action: "undo" | "redo",
  fileNames: readonly string[],
  threadTitles: readonly string[],
): string {
  if (action === "undo" && threadTitles.length > 0) {
    return restoreWarningText(fileNames, 0, threadTitles);
  }
  const fileList = formatList(fileNames);
  if (threadTitles.length === 0) {
    return t`This will discard what has been written into ${fileList} since.`;
  }
  const threadList = formatList(threadTitles);
  return t`Redoing ${fileList} will discard changes in ${threadList}.`;
}
