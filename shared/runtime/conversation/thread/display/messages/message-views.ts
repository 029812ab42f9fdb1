import { autorun, computed, computedStruct } from "mobx";
import type { Disposer } from "../../../../ground/stores/disposers.ts";
import { narrowed } from "../../../../ground/stores/narrowed.ts";
import type { LinkChipView } from "../../../links/link-chip-view.ts";
import { messageLinkViews } from "../../../links/message-links.ts";
import { plainTextOf, type ThreadMessage } from "../../records/messages.ts";
import type { ThreadDisplay } from "../thread-display.ts";
import { transcriptToText } from "./message-text.ts";

/** What follows from one record of a message. Each value is worked out once, when it is asked for. */
export class MessageNode {
  #plainText?: string;
  #copiableText?: string;
  #links?: readonly LinkChipView[];

  constructor(readonly message: ThreadMessage) {}

  get plainText(): string {
    this.#plainText ??= plainTextOf(this.message);
    return this.#plainText;
  }

  get copiableText(): string {
    this.#copiableText ??= transcriptToText(this.message.segments);
    return this.#copiableText;
  }

  get links(): readonly LinkChipView[] {
    this.#links ??= messageLinkViews(this.message.links);
    return this.#links;
  }
}

export interface MessageView {
  message: ThreadMessage;
  /** Among the visible messages. */
  index: number;
  node: MessageNode;
}

/** Finds a visible message by its id. Whoever reads one is not told of the changes of another. */
export class ThreadMessageViews {
  private readonly known = new WeakMap<ThreadMessage, MessageView>();

  constructor(private readonly display: ThreadDisplay) {}

  /** Keeps the index at hand also while nothing is drawn. */
  setup(): Disposer {
    return autorun(() => void this.settled);
  }

  /** In the order of the list, without the live reply and the row that it covers. */
  @computed get settled(): ReadonlyMap<string, MessageView> {
    const { livePlace, settledMessages } = this.display;
    const views = new Map<string, MessageView>();
    settledMessages.forEach((message, position) => {
      if (livePlace?.kind === "over" && position === livePlace.index) return;
      const isMoved = livePlace && livePlace.kind !== "over" && position >= livePlace.index;
      views.set(message.id, this.viewAt(message, isMoved ? position + 1 : position));
    });
    return views;
  }

  @computed get live(): MessageView | null {
    const { liveMessage: message, livePlace } = this.display;
    return message && livePlace && this.viewAt(message, livePlace.index);
  }

  @computed get liveId(): string | null {
    return this.live?.message.id ?? null;
  }

  /** Stays the same while that message grows. */
  @computedStruct get last(): Pick<ThreadMessage, "id" | "role" | "turn_order"> | null {
    const { live, settled } = this;
    const message =
      live?.index === settled.size ? live.message : this.display.settledMessages.at(-1);
    if (!message) return null;
    const { id, role, turn_order } = message;
    return { id, role, turn_order };
  }

  get count(): number {
    return this.settled.size + (this.liveId === null ? 0 : 1);
  }

  has(messageId: string): boolean {
    return narrowed(() => messageId === this.liveId || this.settled.has(messageId));
  }

  viewFor(messageId: string): MessageView | null {
    return narrowed(() =>
      messageId === this.liveId ? this.live : (this.settled.get(messageId) ?? null),
    );
  }

  private viewAt(message: ThreadMessage, index: number): MessageView {
    const known = this.known.get(message);
    if (known?.index === index) return known;
    const view = { message, index, node: known?.node ?? new MessageNode(message) };
    this.known.set(message, view);
    return view;
  }
}
