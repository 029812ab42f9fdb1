/*
 * Runs undo and redo of a thread's file changes against the service, one operation at a time, and
 * decides which messages show the button or appear faded. `run` sends the request; the reply
 * either settles the thread row or, when others have written since, becomes a question whose
 * confirmation runs the same operation again with force. Single files take a separate way through
 * `restoreFiles` but share that question. What is undone is read from the thread row, while
 * `operation` and `asked` hold only what is under way or waiting.
 */
import { t } from "@lingui/core/macro";
import { action, computed, observableRef, runInAction } from "mobx";
import type { NewerText, UndoReply } from "../../../../types/changes.ts";
import { failureText } from "../../../ground/api/failure-text.ts";
import { expectOkResponse, readBody, readJsonResponse } from "../../../ground/api/responses.ts";
import type { RestoreOptions } from "../../changes/change-backends.ts";
import { distinct, laterTurnsText, newerTextText } from "../../changes/restore-warning.ts";
import type { RestoreResult, TurnChange } from "../../changes/turn-change.ts";
import type { ThreadMessage } from "../records/messages.ts";
import type { Thread } from "../thread.ts";

export type UndoAction = "undo" | "redo";

interface UndoOperation {
  action: UndoAction;
  messageId: string;
}

/** What waits for a yes, since the work of others would go with it. */
interface AskedUndo {
  action: UndoAction;
  description: string;
  /**
   * The work to do on a yes, already bound to its operation or files, so `confirm` needn't know
   * which kind it was.
   */
  goOn(): Promise<unknown>;
}

/** A visible message with its place among them. */
export interface MessageAt {
  message: ThreadMessage;
  index: number;
}

export function undoButtonTooltip(isUndone: boolean): string {
  return isUndone
    ? t`Restore the newest file changes`
    : t`Undo this message and all later file changes`;
}

/** Has the service undo the file changes of a message and of all after it, and bring them back. */
export class ThreadUndo {
  @observableRef accessor operation: UndoOperation | null = null;
  @observableRef private accessor asked: AskedUndo | null = null;

  constructor(private readonly thread: Thread) {}

  @computed get activeMessageId(): string | null {
    return this.thread.threadRow?.file_undo_message_id ?? null;
  }

  get isActive(): boolean {
    return this.activeMessageId !== null;
  }

  get isLoading(): boolean {
    return this.operation !== null;
  }

  showUndo({ message: { id }, index }: MessageAt): boolean {
    const { runtime, display, composer } = this.thread;
    // The message being undone keeps its button while the request runs, ahead of the checks below,
    // which might hide it.
    if (this.isUndoing(id)) return true;
    if (runtime.changes.isMessageCheckpointExpired(id) || this.isActive) return false;
    if (display.turnStatus.isStreaming || composer.isMessageFadedOut(index)) return false;
    return this.hasChangesAtOrAfterMessage(id);
  }

  isUndone({ message: { id } }: Pick<MessageAt, "message">): boolean {
    // Held back while this message's own undo is running, so it counts as undone only once the
    // operation is over, even if the row already names it.
    return !this.isUndoing(id) && id === this.activeMessageId;
  }

  isMessageFadedOut(index: number): boolean {
    // With the undone message at index 3, message 3 stays and message 4 onwards fades. Nothing
    // fades while an undo is still running, or when the undone message isn't among the settled
    // ones and `activeIndex` is -1.
    return this.operation?.action !== "undo" && this.activeIndex >= 0 && index > this.activeIndex;
  }

  isMessageLoading(messageId: string): boolean {
    return this.operation?.messageId === messageId;
  }

  hasChangesAtOrAfterMessage(messageId: string): boolean {
    // A message that isn't shown has the place Infinity and one without any changes to compare
    // with meets -1, so both give false.
    return this.placeOf(messageId) <= this.lastChangedPlace;
  }

  hasChangesAfterMessage(messageId: string): boolean {
    return this.placeOf(messageId) < this.lastChangedPlace;
  }

  @computed get question(): { title: string; description: string; confirmLabel: string } | null {
    if (!this.asked) return null;
    const isUndo = this.asked.action === "undo";
    return {
      title: isUndo ? t`Undo file changes?` : t`Redo file changes?`,
      description: this.asked.description,
      confirmLabel: isUndo ? t`Undo anyway` : t`Redo anyway`,
    };
  }

  async undo(messageId: string): Promise<void> {
    if (!this.isActive) await this.run({ action: "undo", messageId });
  }

  async redo(): Promise<void> {
    const { activeMessageId } = this;
    if (activeMessageId) await this.run({ action: "redo", messageId: activeMessageId });
  }

  /** Undoes one file of a change. */
  @action undoFile(change: TurnChange, path: string) {
    const { changes } = this.thread.runtime;
    const goOn = () =>
      this.restoreFiles(async (options) => [await changes.restorePath(change, path, options)]);
    // Later turns that touched the same path are a reason to ask first. After a yes,
    // `restoreFiles` may still ask a second time, if it meets newer text from others.
    const laterTurnCount = changes.laterTurnCount(change, [path]);
    if (laterTurnCount === 0) return void goOn();
    this.asked = { action: "undo", description: laterTurnsText(laterTurnCount), goOn };
  }

  /** Asks before what others have written goes with single files. */
  async restoreFiles(
    restore: (options: RestoreOptions) => Promise<RestoreResult[]>,
  ): Promise<void> {
    const { threadId } = this.thread;
    // The store has told the user of an undo that failed.
    const results = await restore({ force: false }).catch(() => []);
    const paths = results.flatMap(({ newerPaths }) => newerPaths);
    if (paths.length === 0 || this.thread.threadId !== threadId) return;
    // Keeps what follows the last slash: "src/app/a.ts" has it at 7, so the slice from 8 gives
    // "a.ts". Without a slash, -1 + 1 = 0 keeps the whole name.
    const fileNames = distinct(paths.map((path) => path.slice(path.lastIndexOf("/") + 1)));
    const threadTitles = distinct(results.flatMap((result) => result.threadTitles));
    const description = newerTextText("undo", { fileNames, threadTitles });
    const goOn = () => restore({ force: true }).catch(() => {});
    runInAction(() => {
      this.asked = { action: "undo", description, goOn };
    });
  }

  /** The answer to `question`. */
  confirm() {
    // Taken out before `dismiss` clears it. With no open question the call does nothing.
    const { asked } = this;
    this.dismiss();
    void asked?.goOn();
  }

  @action dismiss() {
    this.asked = null;
  }

  /** A new message has made the undo final; the service clears its own row. */
  finish() {
    this.settle(null);
  }

  @action clear() {
    // Also cuts off a running request: `isCurrent` in `run` then fails, and its late reply changes
    // no state here.
    this.operation = null;
    this.asked = null;
  }

  @computed private get activeIndex(): number {
    const { activeMessageId } = this;
    return activeMessageId === null ? -1 : (this.settledPlaces.get(activeMessageId) ?? -1);
  }

  @computed private get settledPlaces(): ReadonlyMap<string, number> {
    return new Map(this.thread.view.messages.map(({ id }, index) => [id, index]));
  }

  @computed private get liveId(): string | undefined {
    return this.thread.view.liveMessage?.id;
  }

  /** Of the last message that has something to undo; before all places when none has. */
  @computed private get lastChangedPlace(): number {
    const { runtime, view } = this.thread;
    const hasChanges = (id: string) => runtime.changes.hasRestorablePathsForMessage(id);
    const settled = view.messages.findLastIndex(({ id }) => hasChanges(id));
    const { liveId } = this;
    // The live reply needn't be last: with settled changes at 4 and the live one at 2.5, the
    // result is 4.
    return liveId && hasChanges(liveId) ? Math.max(settled, this.placeOf(liveId)) : settled;
  }

  /** The live reply may stand between two settled messages. What is not shown comes after all. */
  private placeOf(messageId: string): number {
    const { livePlace } = this.thread.view;
    if (!livePlace || messageId !== this.liveId)
      return this.settledPlaces.get(messageId) ?? Infinity;
    // A live reply over a saved message takes its index. Otherwise it stands before that index:
    // for index 3 it gets 2.5, which sorts between 2 and 3 without moving the settled places.
    return livePlace.kind === "over" ? livePlace.index : livePlace.index - 0.5;
  }

  private isUndoing(messageId: string): boolean {
    return this.operation?.action === "undo" && this.isMessageLoading(messageId);
  }

  /**
   * Does nothing without a space or while another operation runs. `ask` frees `operation` again,
   * so the forced run after a yes gets past this check.
   */
  @action private async run(operation: UndoOperation, { force = false } = {}): Promise<void> {
    const { runtime, threadId } = this.thread;
    const spaceId = runtime.space.currentSpaceId;
    if (!spaceId || this.isLoading) return;
    // The object itself serves as the mark of this run. It is compared by identity, so a later
    // operation for the same message isn't mistaken for it.
    this.operation = operation;
    // The tab may show another thread after a wait.
    const isCurrent = () => this.operation === operation;
    try {
      await runtime.changes.service.decisionsSent();
      if (!isCurrent()) return;
      const response = await this.request(operation, { spaceId, threadId }, force);
      // Must come before `undoReplyIn`, which would treat this refusal as an ordinary failed
      // response.
      const newerText = await newerTextIn(response);
      if (newerText) {
        if (isCurrent()) this.ask(operation, newerText);
        return;
      }
      const undone = await undoReplyIn(response, operation);
      if (isCurrent()) this.settle(undone);
    } catch (error) {
      // Shown even if the thread has changed meanwhile, since the user did ask for it; the state
      // is reset only when it still belongs to this run.
      runtime.toast.error(failureText(error) || refusalText(operation));
      if (isCurrent()) this.clear();
    }
  }

  private request(
    { action, messageId }: UndoOperation,
    param: { spaceId: string; threadId: string },
    force: boolean,
  ): Promise<Response> {
    const { rpc } = this.thread.runtime.api;
    // `force` is sent only when true; a redo without it has no JSON body at all.
    const more = force ? { force } : undefined;
    return action === "undo"
      ? rpc.post("/spaces/:spaceId/changes/undo/:threadId/apply", {
          param,
          json: { messageId, ...more },
        })
      : rpc.post("/spaces/:spaceId/changes/undo/:threadId/redo", { param, json: more });
  }

  @action private ask(operation: UndoOperation, newerText: NewerText) {
    this.operation = null;
    this.asked = {
      action: operation.action,
      description: newerTextText(operation.action, newerText),
      goOn: () => this.run(operation, { force: true }),
    };
  }

  @action private settle(undone: UndoReply | null) {
    const { thread } = this;
    // Writes the outcome into the local row, so `activeMessageId` changes at once. Null clears
    // both fields, as after a redo, and without a row nothing is written.
    thread.threadRow &&= {
      ...thread.threadRow,
      file_undo_message_id: undone?.messageId ?? null,
      file_undo_change_ids: undone && JSON.stringify(undone.changeIds),
    };
    this.operation = null;
  }
}

function refusalText({ action }: UndoOperation): string {
  return action === "undo" ? t`Couldn't undo the file changes` : t`Couldn't redo the file changes`;
}

/** What others have written since, if that is why the service has refused. */
export async function newerTextIn(response: Response): Promise<NewerText | null> {
  if (response.status !== 409) return null;
  // Reads a clone, so the caller can still read the body of the original response when this gives
  // null.
  const { fileNames, threadTitles } = await readBody(response.clone());
  // A 409 without a list of file names is some other conflict, left for the caller to treat as a
  // failure.
  if (!Array.isArray(fileNames)) return null;
  return { fileNames, threadTitles: Array.isArray(threadTitles) ? threadTitles : [] };
}

async function undoReplyIn(response: Response, { action }: UndoOperation) {
  // An undo's reply names the message and changes now undone. A redo needs only success, and its
  // null makes `settle` clear the row.
  if (action === "undo") return readJsonResponse<UndoReply>(response);
  await expectOkResponse(response);
  return null;
}
