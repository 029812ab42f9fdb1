import { plural, t } from "@lingui/core/macro";
import { formatList } from "../../../locale/lists.ts";
import type { NewerText } from "../../../types/changes.ts";
import type { ChangeIndex } from "./change-index.ts";
import { groupRows } from "./row-groups.ts";
import type { TurnChange, TurnChangePath } from "./turn-change.ts";

export function distinct<Value>(values: readonly Value[]): Value[] {
  return [...new Set(values)];
}

/** The messages of a thread that have changed files, by the time of their first change. */
export function messageOrder(index: ChangeIndex, threadId: string): string[] {
  const records = [...index.changesOfThread.get(threadId), ...index.pathsOfThread.get(threadId)];
  const byTime = records.sort((a, b) => a.createdAt - b.createdAt);
  return distinct(byTime.map((record) => record.messageId));
}

/** The rows that later turns of the thread have for some files of a change. The service knows of other threads. */
export function laterRows(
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
    .filter((row) => row.threadId === change.threadId && later.has(row.messageId));
}

export function undoQuestion(fileCount: number): string {
  return plural(fileCount, { one: "Undo # file?", other: "Undo # files?" });
}

export function laterTurnsText(laterTurnCount: number): string {
  return plural(laterTurnCount, {
    one: "This will discard changes from # later turn",
    other: "This will discard changes from # later turns",
  });
}

/** For what the service has not carried out, since others have written into these files. */
export function newerTextText(
  action: "undo" | "redo",
  { fileNames, threadTitles }: NewerText,
): string {
  const fileList = formatList(fileNames);
  if (threadTitles.length === 0) {
    return t`This will discard what has been written into ${fileList} since.`;
  }
  const threadList = formatList(threadTitles);
  return action === "undo"
    ? t`Undoing ${fileList} will discard changes in ${threadList}.`
    : t`Redoing ${fileList} will discard changes in ${threadList}.`;
}
