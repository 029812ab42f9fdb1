import { t } from "@lingui/core/macro";
import { action, computed, computedStruct, observableRef } from "mobx";
import { laterTurnsText, undoQuestion } from "../../changes/restore-warning.ts";
import {
  type ChangeReviewRow,
  pendingReviewRows,
  rowsOfEachFile,
  sumOfLines,
} from "../../changes/review-rows.ts";
import type { LineStats } from "../display/file-edit-lines.ts";
import type { Thread } from "../thread.ts";

export const fileEditsPanel = "file-edits";

/** An undo that waits for a yes: of all files, or of the one with this row. */
type Asked = { kind: "all" } | { kind: "row"; rowId: string };

/** The files that wait for "Keep" or "Undo" in a thread. The panel demo shows made-up ones, and changes nothing. */
export class FileReview {
  @observableRef private accessor asked: Asked | null = null;

  constructor(private readonly thread: Thread) {}

  @computed get rows(): readonly ChangeReviewRow[] {
    if (this.isDemo) return demoRows();
    return pendingReviewRows(this.pendingPaths, this.changes.viewLookups);
  }

  /** For who does not list the files: each diff that arrives has the rows made anew. */
  @computed get fileCount(): number {
    return this.isDemo ? this.rows.length : rowsOfEachFile(this.pendingPaths).length;
  }

  @computedStruct get lineStats(): LineStats | null {
    if (this.isDemo) return { added: 156, removed: 12 };
    return sumOfLines(this.pendingPaths, this.changes.viewLookups);
  }

  /** The first row that keeps "Undo all" from working. */
  get unrestorableRow(): ChangeReviewRow | undefined {
    return this.rows.find((row) => !row.restoreEnabled);
  }

  /** Null also once the file that was asked about is settled elsewhere. */
  @computed get confirmation(): { text: string; confirmLabel: string } | null {
    const { asked, changes } = this;
    if (!asked) return null;
    if (this.isDemo) return { text: t`Undo all edits?`, confirmLabel: t`Confirm` };
    if (asked.kind === "row") {
      const file = this.fileOf(asked.rowId);
      const laterTurnCount = file && changes.laterTurnCount(file.change, [file.path]);
      if (laterTurnCount === null) return null;
      const text = laterTurnCount > 0 ? laterTurnsText(laterTurnCount) : undoQuestion(1);
      return { text, confirmLabel: t`Undo anyway` };
    }
    const { copy, laterTurnCount } = changes.restoreWarningForPathRows(this.pendingPaths);
    return { text: copy, confirmLabel: laterTurnCount > 0 ? t`Undo anyway` : t`Confirm` };
  }

  /** Answers whether there was anything to keep. */
  keepAll(): boolean {
    if (this.isDemo || this.rows.length === 0) return false;
    told(this.changes.acceptAll(this.pendingPaths));
    return true;
  }

  keep(rowId: string) {
    const row = this.pendingPaths.find(({ id }) => id === rowId);
    if (row) told(this.changes.acceptFile(row));
  }

  /** Opens the panel, where the question is seen. Answers whether all can be undone. */
  @action toggleUndoAll(): boolean {
    if (this.rows.length === 0 || this.unrestorableRow) return false;
    this.thread.display.openPanel(fileEditsPanel);
    this.asked = this.asked?.kind === "all" ? null : { kind: "all" };
    return true;
  }

  /** Asks first when the work of later turns would go with it. */
  @action undo(rowId: string) {
    const file = this.fileOf(rowId);
    if (!file) return;
    const isRisky = this.changes.laterTurnCount(file.change, [file.path]) > 0;
    this.asked = { kind: "row", rowId };
    if (!isRisky) this.confirm();
  }

  @action confirm() {
    const { asked, changes } = this;
    const { undo } = this.thread.operations;
    this.dismiss();
    if (!asked || this.isDemo) return;
    if (asked.kind === "row") {
      const file = this.fileOf(asked.rowId);
      if (!file) return;
      const { change, path } = file;
      void undo.restoreFiles(async (options) => [await changes.restorePath(change, path, options)]);
    } else if (!this.unrestorableRow) {
      const { pendingPaths } = this;
      void undo.restoreFiles((options) => changes.restoreAll(pendingPaths, options));
    }
  }

  @action dismiss() {
    this.asked = null;
  }

  private get changes() {
    return this.thread.runtime.changes;
  }

  private get isDemo(): boolean {
    return this.thread.display.panelDemo;
  }

  /** Of the turns that the chat has loaded. The device may know of far older ones, which nobody has in mind here. */
  @computed private get pendingPaths() {
    const { threadId, view } = this.thread;
    const pending = this.changes.pendingPathsForThread(threadId);
    return pending.filter(({ messageId }) => view.hasMessage(messageId));
  }

  private fileOf(rowId: string) {
    const row = this.pendingPaths.find(({ id }) => id === rowId);
    const change = row && this.changes.findChangeForPath(row);
    return change ? { change, path: row.path } : null;
  }
}

/** The store tells the user itself what has failed. */
function told(command: Promise<unknown>) {
  command.catch(() => {});
}

function demoRows(): ChangeReviewRow[] {
  const files = [
    ["thread-pane.tsx", 24, 8],
    ["chips.tsx", 120, 0],
    ["theme.ts", 12, 4],
  ] as const;
  return files.map(([fileName, added, removed]) => ({
    id: `demo-${fileName}`,
    source: "turn-change",
    threadId: "",
    messageId: "",
    turnChangeId: "",
    containerId: null,
    computerId: null,
    path: `src/${fileName}`,
    dirPath: "src/",
    fileName,
    editType: "write",
    lineStats: { added, removed },
    subtitle: null,
    editSubtitle: null,
    restoreEnabled: true,
    restoreDisabledReason: null,
    historyOnly: false,
    unavailableMessage: null,
  }));
}
