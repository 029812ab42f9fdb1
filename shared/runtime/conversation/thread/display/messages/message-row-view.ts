/*
 * Gathers what the rows of one message draw, from the display, the composer, the undo operation
 * and the pending sends. The id, the role and the hits of the find bar are fixed at construction;
 * the other members are worked out when read, many of them through the private `view` and
 * `chrome`. Since most are computed values, a change in the display reaches an observer only if
 * the value that it read differs afterwards. Several members fall back to null or false when the
 * display has no thread.
 */
import { computed, computedStruct } from "mobx";
import type { ChatFileRef, MessageRole, SendStatus } from "../../../../../types/chat.ts";
import type { ComposerInput } from "../../../composer/composer-input.ts";
import type { LinkChipView } from "../../../links/link-chip-view.ts";
import type { ThreadMessage } from "../../records/messages.ts";
import type { Segment } from "../../records/segments.ts";
import type { PendingSendFile } from "../../send/pending-send.ts";
import { type BlockingReason, blockingStatusLabel, type MessageChrome } from "../message-chrome.ts";
import type { ThreadDisplay } from "../thread-display.ts";
import type { ModelBadge } from "./message-meta.ts";
import type { MessageView } from "./message-views.ts";
import type { FindContext, FindMatch, FindRange } from "./segment-views.ts";
import {
  notificationContextOf,
  notificationTargetOpenable,
  type SystemNotificationTarget,
  systemNotificationTarget,
} from "./system-notification.ts";

/**
 * Shared by all rows. A new empty array at each read would count as a change and draw the
 * observers again.
 */
const none: readonly never[] = [];

/**
 * All that the rows of a message show. Its members are live: an observer is drawn again for those
 * that it has read, so a row that asks whether it is faded out rests while its message streams.
 */
export class MessageRowView {
  readonly id: string;
  readonly role: MessageRole;
  readonly findMatches: readonly FindMatch[];
  readonly findRanges: readonly FindRange[];

  constructor(
    private readonly display: ThreadDisplay,
    /** Stands in once the message has left the list, until its rows have too. */
    private readonly first: MessageView,
    find: FindContext,
  ) {
    // The id is the handle for all later lookups, so one row view serves one message. New hits of
    // the find bar need a new row view, as these are copied only here.
    this.id = first.message.id;
    this.role = first.message.role;
    this.findMatches = find.findMatches ?? none;
    this.findRanges = find.findRanges ?? none;
  }

  get message(): ThreadMessage {
    return this.view.message;
  }

  get segments(): readonly Segment[] {
    return this.message.segments;
  }

  @computed get index(): number {
    return this.view.index;
  }

  /**
   * The node keeps the text once it is worked out. A new record of the message comes with a new
   * node, so the text cannot go stale.
   */
  @computed get textContent(): string {
    return this.view.node.plainText;
  }

  @computed get copiableText(): string {
    return this.view.node.copiableText;
  }

  @computed get files(): readonly ChatFileRef[] {
    return this.message.files ?? none;
  }

  @computed get timestamp(): number {
    return this.message.created_at;
  }

  @computed get senderAgentName(): string | null {
    return this.thread?.runtime.agents.agentById(this.message.sender_agent_id)?.name ?? null;
  }

  /**
   * The badge is a new object at each run. Compared by structure, an equal badge does not draw the
   * row again.
   */
  @computedStruct get modelBadge(): ModelBadge | null {
    return this.display.messageMeta.messageModelBadgeFor(this.id);
  }

  @computed get links(): readonly LinkChipView[] {
    return this.display.messageMeta.messageLinksFor(this.id);
  }

  /**
   * Serves as a flag too: while it is there, the message is neither faded out nor unseen, and
   * shows no stop button.
   */
  get editStore(): ComposerInput | undefined {
    return this.thread?.composer.getEditInput(this.id);
  }

  /**
   * Without a thread both ids are undefined, so the first comparison fails and the answer is
   * false.
   */
  @computed get isEditFocused(): boolean {
    const { messageId, readMessageId } = this.thread?.composer.edits ?? {};
    return messageId === this.id && readMessageId !== this.id;
  }

  @computed get canEdit(): boolean {
    return this.thread?.composer.canEdit(this.view) ?? false;
  }

  /**
   * Either the composer or the undo operation can fade a message. Both judge by its index in the
   * visible list, so the answer can change when the list shifts.
   */
  @computed get isFadedOut(): boolean {
    if (!this.thread || this.editStore) return false;
    const { composer, operations } = this.thread;
    return composer.isMessageFadedOut(this.index) || operations.undo.isMessageFadedOut(this.index);
  }

  /** The agent has not got to the message yet. */
  @computed get isUnseen(): boolean {
    if (this.role !== "user" || this.message.seen_at || this.editStore) return false;
    // The local knowledge is asked only when the record has no seen_at.
    return !this.thread?.view.isSeenLocally(this.id);
  }

  @computed get sendStatus(): SendStatus | null {
    const status = this.role === "user" ? (this.message.send_status ?? null) : null;
    // Only "uploading" depends on the pending sends of this page; any other status is passed on as
    // it is stored.
    if (status !== "uploading" || !this.thread) return status;
    // Nobody uploads the files of a message that an earlier page has left behind.
    return this.thread.runtime.send.hasPending(this.id) ? status : "failed";
  }

  get sendFiles(): readonly PendingSendFile[] {
    // For other roles the left side is false, and without a thread it is undefined; both end as
    // the shared empty list.
    return (this.role === "user" && this.thread?.runtime.send.pendingFilesFor(this.id)) || none;
  }

  @computed get showStop(): boolean {
    return !this.editStore && this.chrome.showBubbleStop;
  }

  @computed get showFooter(): boolean {
    return this.chrome.showFooter;
  }

  @computed get blockingReason(): BlockingReason | null {
    return this.chrome.blockingReason;
  }

  get blockingStatusLabel(): string | null {
    // This calls the imported function and not the getter of the same name, which is reached
    // through `this` alone.
    return blockingStatusLabel(this.blockingReason);
  }

  /** A banner tells of the failure until the conversation has gone on. */
  @computed get hasFailedEarlier(): boolean {
    if (this.message.turn_outcome !== "errored" || this.isCurrentlyStreaming) return false;
    const { last } = this.display.messageViews;
    // A notice behind it lies in its turn.
    return last?.id !== this.id && last?.turn_order !== this.message.turn_order;
  }

  @computed get isCurrentlyStreaming(): boolean {
    return this.display.turnStatus.isMessageCurrentlyStreaming(this.id);
  }

  @computed get showUndo(): boolean {
    return this.thread?.operations.undo.showUndo(this.view) ?? false;
  }

  @computed get isUndone(): boolean {
    return this.thread?.operations.undo.isUndone(this.view) ?? false;
  }

  @computed get isUndoLoading(): boolean {
    return this.thread?.operations.undo.isMessageLoading(this.id) ?? false;
  }

  /**
   * Unlike isUndoLoading this does not ask about one message, so all rows of the thread read the
   * same answer.
   */
  get isUndoOperationLoading(): boolean {
    return this.thread?.operations.undo.isLoading ?? false;
  }

  /**
   * The target is built anew at each run, so it is compared by structure, as the badge is.
   */
  @computedStruct get notificationTarget(): SystemNotificationTarget | null {
    if (this.role !== "system") return null;
    return systemNotificationTarget(notificationContextOf(this.segments));
  }

  @computed get canOpenSystemNotification(): boolean {
    const target = this.notificationTarget;
    const sessions = this.thread?.runtime.terminalSessionCache;
    // The cache is searched only for a terminal, so a notice about a thread does not depend on any
    // session.
    const session = target?.kind === "terminal" ? sessions?.get(target.sessionId) : null;
    return notificationTargetOpenable(target, session);
  }

  private get thread() {
    return this.display.thread;
  }

  /**
   * Looked up at each read, because the display replaces a view when the record or its index
   * changes. Holding on to `first` would freeze the row at its oldest text.
   */
  private get view(): MessageView {
    return this.display.messageViewFor(this.id) ?? this.first;
  }

  /**
   * Compared by its fields: a new object with the same values wakes none of the members that read
   * it.
   */
  @computedStruct private get chrome(): MessageChrome {
    return this.display.turnStatus.assistantMessageChrome(this.id);
  }
}
