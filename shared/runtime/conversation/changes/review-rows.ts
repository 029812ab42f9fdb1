/*
 * Turns rows of file changes into entries for lists, either plain ones or ones to keep or undo.
 * Rows of one file are grouped, and the group is shown by its first row, with the kind of its last
 * and the sum of its line counts, so rows must come oldest first. What the rows lack comes from
 * the caller's lookups. A built review row is remembered for its source row and handed out again
 * until a looked-up name, a count or the kind differs.
 */
import { t } from "@lingui/core/macro";
import type { TurnChangePathKind } from "../../../types/changes.ts";
import type { LineStats } from "../thread/display/file-edit-lines.ts";
import { groupRows } from "./row-groups.ts";
import { changeDisplayPath, type TurnChangePath } from "./turn-change.ts";

/** What the rows of changes do not say themselves. */
export interface ChangeViewLookups {
  containerName(containerId: string): string | undefined;
  computerLabel(computerId: string): string | undefined;
  isComputerOnline(computerId: string): boolean;
  lineStats(pathId: string): LineStats | null;
}

interface ChangedFile {
  id: string;
  containerId: string | null;
  computerId: string | null;
  fileName: string;
  /** Ends with its slash. */
  dirPath: string;
  editType: TurnChangePathKind;
  lineStats: LineStats | null;
}

/** A changed file, as a list of files shows it. */
export interface ChangedFileInfo extends ChangedFile {
  filePath: string;
  containerLabel?: string;
  computerLabel?: string;
}

/** A changed file that waits for "Keep" or "Undo", or whose history has expired. */
export interface ChangeReviewRow extends ChangedFile {
  source: "turn-change";
  threadId: string;
  messageId: string;
  turnChangeId: string;
  path: string;
  subtitle: string | null;
  restoreEnabled: boolean;
  restoreDisabledReason: string | null;
  historyOnly: boolean;
  unavailableMessage: string | null;
  editSubtitle: (LineStats & { badge: "deleted" | null }) | null;
}

export interface MessageChangesFooter {
  files: readonly ChangedFileInfo[];
  label: string;
}

/** Without its line counts, so that who lists the file does not wait for its diff. */
export function changedFileInfo(row: TurnChangePath, lookups: ChangeViewLookups): ChangedFileInfo {
  const { id, containerId, computerId, kind } = row;
  const filePath = changeDisplayPath(row);
  // Without a slash `lastIndexOf` gives -1, so the start is 0 and the folder is empty. For
  // "/etc/app.conf" it is 5, which gives "/etc/" and "app.conf".
  const nameStart = filePath.lastIndexOf("/") + 1;
  return {
    id,
    filePath,
    containerId: containerId ?? null,
    computerId: computerId ?? null,
    fileName: filePath.slice(nameStart),
    dirPath: filePath.slice(0, nameStart),
    editType: kind,
    containerLabel: containerId && (lookups.containerName(containerId) ?? containerId),
    computerLabel: computerId && lookups.computerLabel(computerId),
    lineStats: null,
  };
}

/** One row for each file, however many turns have changed it: "Undo" of the first leads back to before them all. */
export function pendingReviewRows(
  rows: readonly TurnChangePath[],
  lookups: ChangeViewLookups,
): ChangeReviewRow[] {
  return rowsOfEachFile(rows).map((turns) => {
    const [row] = turns;
    const shown = reviewRow(row, lookups, sumOfLines(turns, lookups), turns.at(-1)?.kind);
    if (!row.computerId || lookups.isComputerOnline(row.computerId)) return shown;
    const computerLabel = shown.subtitle;
    const reason = computerLabel && t`Connect ${computerLabel} to undo these file changes.`;
    // A copy, because `shown` is the remembered object: changed in place, it would stay disabled
    // once the computer is back online.
    return { ...shown, restoreEnabled: false, restoreDisabledReason: reason };
  });
}

/**
 * Passes no line counts, so there is no edit subtitle except the badge of a deleted file, with 0
 * removed.
 */
export function historyReviewRow(row: TurnChangePath, lookups: ChangeViewLookups): ChangeReviewRow {
  return {
    ...reviewRow(row, lookups, null),
    restoreEnabled: false,
    historyOnly: true,
    unavailableMessage: t`File history is no longer available.`,
  };
}

/**
 * Files come in the order of their first row, and each group keeps the order of its rows. The
 * container, or else the computer, is part of the key, since one path can exist in several.
 */
export function rowsOfEachFile(rows: readonly TurnChangePath[]) {
  const files = groupRows(rows, (row) => {
    return `${row.containerId ?? row.computerId ?? ""}:${changeDisplayPath(row)}`;
  });
  return [...files.values()] as [TurnChangePath, ...TurnChangePath[]][];
}

/** Null as long as no line is known to have changed. */
export function sumOfLines(
  rows: readonly TurnChangePath[],
  lookups: ChangeViewLookups,
): LineStats | null {
  const sum = { added: 0, removed: 0 };
  // Rows not counted yet add zero, so the sum grows as diffs come in.
  for (const { id } of rows) {
    const lineStats = lookups.lineStats(id);
    sum.added += lineStats?.added ?? 0;
    sum.removed += lineStats?.removed ?? 0;
  }
  return sum.added > 0 || sum.removed > 0 ? sum : null;
}

export function reviewRowFileInfo(row: ChangeReviewRow): ChangedFileInfo {
  const { id, containerId, computerId, fileName, dirPath, editType, lineStats } = row;
  const label = row.subtitle ?? undefined;
  return {
    ...{ id, containerId, computerId, fileName, dirPath, editType, lineStats },
    filePath: row.path,
    containerLabel: containerId ? label : undefined,
    computerLabel: label,
  };
}

export function reviewRowDirLabel(info: ChangedFileInfo) {
  const { computerLabel, containerId, containerLabel, dirPath } = info;
  if (containerId) return containerLabel ? `${containerLabel}/${dirPath}` : dirPath;
  return computerLabel ? `${computerLabel}:${dirPath}` : dirPath;
}

/** While an agent writes, its files are listed anew with each further one. */
const shownRows = new WeakMap<TurnChangePath, { facts: unknown[]; shown: ChangeReviewRow }>();

function reviewRow(
  row: TurnChangePath,
  lookups: ChangeViewLookups,
  lineStats: LineStats | null,
  kind = row.kind,
): ChangeReviewRow {
  const { containerId, computerId } = row;
  // All that the result takes from outside `row`. A further lookup must be added here, or a change
  // of it would not show. The counts are compared as numbers, since `sumOfLines` makes a new
  // object each time.
  const facts = [
    containerId && lookups.containerName(containerId),
    computerId && lookups.computerLabel(computerId),
    lineStats?.added,
    lineStats?.removed,
    kind,
  ];
  // `keepUnchanged` hands on the same object for a row that has not changed, so a changed row
  // finds no entry here and is built anew.
  const known = shownRows.get(row);
  if (known?.facts.every((fact, index) => fact === facts[index])) return known.shown;
  const shown = newReviewRow({ ...row, kind }, lookups, lineStats);
  shownRows.set(row, { facts, shown });
  return shown;
}

function newReviewRow(
  row: TurnChangePath,
  lookups: ChangeViewLookups,
  lineStats: LineStats | null,
): ChangeReviewRow {
  // A review row holds the path as `path` and one label as `subtitle`. The null `lineStats` in
  // `file` gives way to the real ones, which must come after the spread.
  const { filePath, containerLabel, computerLabel, ...file } = changedFileInfo(row, lookups);
  return {
    ...file,
    source: "turn-change",
    threadId: row.threadId,
    messageId: row.messageId,
    turnChangeId: row.turnChangeId,
    path: filePath,
    subtitle: containerLabel ?? computerLabel ?? null,
    restoreEnabled: true,
    restoreDisabledReason: null,
    historyOnly: false,
    unavailableMessage: null,
    lineStats,
    editSubtitle: editSubtitle(row.kind, lineStats),
  };
}

function editSubtitle(
  kind: TurnChangePathKind,
  stats: LineStats | null,
): ChangeReviewRow["editSubtitle"] {
  // A deletion is shown even before its lines are counted, and without what earlier turns added:
  // 42 added and 42 removed give 0 and 42.
  if (kind === "unlink") return { badge: "deleted", added: 0, removed: stats?.removed ?? 0 };
  return stats && (stats.added > 0 || stats.removed > 0) ? { badge: null, ...stats } : null;
}
