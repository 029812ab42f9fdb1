/*
 * Answers what is shown beside the text of a message, such as its model and links, and builds the
 * prompt for a transcription. It keeps no state: each method reads the display anew, so an
 * observer depends on what the display gave it. Only the prompt is read untracked.
 */
import { untracked } from "mobx";
import type { LinkChipView } from "../../../links/link-chip-view.ts";
import {
  DEFAULT_MODEL_ID,
  isAutoModelId,
  modelDisplayInfo,
  shortModelLabel,
} from "../../../models/model-ids.ts";
import type { ThreadMessage } from "../../records/messages.ts";
import type { ThreadDisplay } from "../thread-display.ts";
import { buildTranscriptionPrompt } from "./message-text.ts";
import type { MessageView } from "./message-views.ts";

export interface ModelBadge {
  label: string;
  name: string;
  /** Who makes the model. */
  subtitle: string;
}

/**
 * One shared list, so that a reply without links gives the same reference each time and does not
 * look changed.
 */
const noLinks: readonly LinkChipView[] = [];

/** What is told about a message beside its words. */
export class ThreadMessageMeta {
  constructor(private readonly display: ThreadDisplay) {}

  /**
   * Null for an unknown id, for a message that is not the assistant's, and for a reply that names
   * no model when its question did not ask for the automatic choice.
   */
  messageModelBadgeFor(messageId: string): ModelBadge | null {
    const view = this.display.messageViewFor(messageId);
    if (view?.message.role !== "assistant") return null;
    const named = view.message.model_id;
    // A reply without a model is judged by the message that it answers. The automatic choice is
    // shown as the default model.
    const isAuto = named ? isAutoModelId(named) : asksForAuto(this.userMessageForAssistant(view));
    const modelId = isAuto ? DEFAULT_MODEL_ID : named;
    if (!modelId) return null;
    const info = modelDisplayInfo(modelId);
    return { label: shortModelLabel(info), name: info.name, subtitle: info.subtitle };
  }

  /** The pages that a reply has used, once it has ended. */
  messageLinksFor(messageId: string): readonly LinkChipView[] {
    const { display } = this;
    if (display.turnStatus.isMessageCurrentlyStreaming(messageId)) return noLinks;
    const view = display.messageViewFor(messageId);
    return view?.message.role === "assistant" && view.message.links ? view.node.links : noLinks;
  }

  /** As it is now: a view that calls this is not drawn again while a reply streams. */
  transcriptionPrompt(draft = ""): string | null {
    return untracked(() => buildTranscriptionPrompt(this.display.visibleMessages, draft));
  }

  /**
   * Prefers the message that the reply names. If that is not visible, the nearest user message
   * before it counts: for a reply at index 3, with user messages at 0 and 2, the one at 2.
   */
  private userMessageForAssistant({ message, index }: MessageView): ThreadMessage | undefined {
    const { display } = this;
    return (
      display.messageViewFor(message.reply_to_message_id ?? "")?.message ??
      display.settledMessages.findLast(({ role }, position) => position < index && role === "user")
    );
  }
}

function asksForAuto(message: ThreadMessage | undefined): boolean {
  return message?.config?.autoModel === true || isAutoModelId(message?.model_id);
}
