import type {
  ChatCompletionMessageParam,
  ChatCompletionTool,
} from "openai/resources/chat/completions";
import type { KnownModel } from "../../../models/known-model.ts";
import type { WrittenQuestion } from "../../../models/models.ts";
import type { Segment } from "../../turns/reply.ts";
import type { Surroundings } from "../surroundings.ts";
import { definitionOf } from "../tools/tool.ts";
import { offeredTools } from "../tools/tools.ts";
import { type AnswerItems, AnswerRows } from "./answer-items.ts";
import { replyMessages } from "./reply-messages.ts";
import { systemPrompt } from "./system-prompt.ts";

const maxEarlierTurns = 40;

/** It stands where the user's next words would: few models go on with words of their own. */
const goOn =
  "(The line broke here. Go on directly behind your last word, without repeating any, and without a word on this.)";

/** What the model is told of a thread, up to the answer that it shall give. */
export class Conversation {
  constructor(
    private readonly around: Surroundings,
    private readonly reply: { id: string; segments: readonly Segment[] },
  ) {}

  async write(_model: KnownModel, answers: readonly AnswerItems[]): Promise<WrittenQuestion> {
    const { message } = this.around;
    const own = replyMessages(this.reply.segments, answers);
    const messages: ChatCompletionMessageParam[] = [
      { role: "system", content: systemPrompt(this.around.parts.service, message) },
      ...this.earlierTurns(),
      { role: "user", content: message.text },
      ...own,
    ];
    if (own.at(-1)?.role === "assistant") messages.push({ role: "user", content: goOn });
    const tools: ChatCompletionTool[] = offeredTools(this.around).map(definitionOf);
    return { messages, tools };
  }

  private earlierTurns(): ChatCompletionMessageParam[] {
    const { message, parts } = this.around;
    const answerRows = new AnswerRows(parts.service.database);
    const found = parts.service.database.all(
      `SELECT id, role FROM messages WHERE thread_id = ? AND turn_order < ? AND turn_order >= ?
       ORDER BY turn_order, global_message_order`,
      [message.threadId, message.turnOrder, message.turnOrder - maxEarlierTurns],
    );
    return found.flatMap(({ id, role }): ChatCompletionMessageParam[] => {
      const messageId = String(id);
      if (role === "assistant") {
        return replyMessages(parts.rows.replies.segmentsOf(messageId), answerRows.of(messageId));
      }
      const asked = parts.rows.messages.userMessage(messageId);
      return asked ? [{ role: "user", content: asked.text }] : [];
    });
  }
}
