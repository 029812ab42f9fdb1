import type { ChatCompletionMessageParam } from "openai/resources/chat/completions";
import { PromptedRun } from "../../../automations/prompted-run.ts";
import { contextWindow, type KnownModel } from "../../../models/known-model.ts";
import type { Models, WrittenQuestion } from "../../../models/models.ts";
import type { Segment } from "../../turns/reply.ts";
import type { Surroundings } from "../surroundings.ts";
import { definitionOf } from "../tools/tool.ts";
import { offeredTools } from "../tools/tools.ts";
import { type AnswerItems, AnswerRows } from "./answer-items.ts";
import { fitting, shortened, sizeOf } from "./fitting.ts";
import { type Content, showPictures } from "./pictures.ts";
import { replyMessages } from "./reply-messages.ts";
import { situation } from "./situation.ts";
import { summaryRequest } from "./summary-request.ts";
import { systemPrompt } from "./system-prompt.ts";
import { userContent } from "./user-content.ts";

/** Few texts have less to a token, and a part of what the model takes is for its answer. */
const charsPerToken = 3;

/** More would cost as much time as they help, in a thread of any length. */
const maxEarlierTurns = 48;
/** So many stay whole when the others are summed up. */
const maxKeptTurns = 12;
const maxSummedTurns = 100;

/** It stands where the user's next words would: few models go on with words of their own. */
const goOn =
  "(The line broke here. Go on directly behind your last word, without repeating any, and without a word on this.)";

/** For the conversation itself, if the tools leave nothing of what a small model takes. */
const leastRoom = 6_000;

interface EarlierTurn {
  /** The last of its messages. */
  lastId: string;
  messages: ChatCompletionMessageParam[];
}

interface Summary {
  text: string;
  /** The last turn that it tells of. */
  turnOrder: number;
}

/** What the model is told of a thread, up to the answer that it shall give. */
export class Conversation {
  /** Each step of a reply asks for them anew, and they may be long. */
  private readonly behind = new Map<number, EarlierTurn[]>();

  constructor(
    private readonly models: Models,
    private readonly around: Surroundings,
    private readonly reply: { id: string; segments: readonly Segment[] },
  ) {}

  async write(model: KnownModel, answers: readonly AnswerItems[]): Promise<WrittenQuestion> {
    const { message, parts } = this.around;
    const { service } = parts;
    const system = systemPrompt(service, message);
    const room = (model.contextWindow ?? contextWindow) * charsPerToken;
    const tools = fitting(offeredTools(this.around).map(definitionOf), room / 2);
    const free = Math.max(room - system.length - sizeOf(tools), leastRoom);

    const now: Content = [{ type: "text", text: situation(service, message) }];
    const asked = [...now, ...userContent(message)];
    const own = shortened(replyMessages(this.reply.segments, answers), free / 2);
    if (own.at(-1)?.role === "assistant") own.push({ role: "user", content: goOn });

    const told = await this.earlier(model, free - sizeOf([asked, own]));
    const messages: ChatCompletionMessageParam[] = [
      { role: "system", content: system },
      ...told.messages,
      { role: "user", content: asked },
      ...own,
    ];
    const shown = showPictures(messages, service, message.spaceId, model.takesPictures);
    return { messages: shown, tools, summary: told.summary };
  }

  /**
   * The turns before this one: the newest whole, the others by a summary, which is made when they get too long. The prompt
   * of an automation was written to do without, and each run would pay for it: it is told of the last run alone.
   */
  private async earlier(model: KnownModel, free: number) {
    const { message, parts } = this.around;
    const run = PromptedRun.of(parts.service, message);
    if (run) return { messages: shortened(messagesOf(this.turnOf(run.lastId)), free) };

    const known = this.knownSummary();
    const summedTo = known?.turnOrder ?? 0;
    const turns =
      this.behind.get(summedTo) ??
      this.turnsBetween(Math.max(summedTo, message.turnOrder - maxSummedTurns), message.turnOrder);
    this.behind.set(summedTo, turns);
    const isTooLong = turns.length > maxEarlierTurns || sizeOf(turns) > free;
    if (!isTooLong) return { messages: [...this.opening(known), ...messagesOf(turns)] };

    let kept = Math.min(maxKeptTurns, turns.length - 1);
    while (kept > 0 && sizeOf(turns.slice(-kept)) > free / 3) kept--;
    const summed = turns.slice(0, turns.length - kept);
    const lastSummed = summed.at(-1);
    if (!lastSummed) return { messages: this.opening(known) };
    const request = summaryRequest(known?.text ?? null, messagesOf(summed), free / 2);
    const text = await this.models.complete(model, request, this.around.signal);
    parts.rows.threads.update(message.threadId, {
      rolling_summary: text,
      summary_up_to_message_id: lastSummed.lastId,
    });
    // The files that were read there are no longer before the model.
    const forget = "DELETE FROM known_texts WHERE thread_id = ?";
    parts.service.database.run(forget, [message.threadId]);
    const messages = [
      ...this.opening(this.knownSummary()),
      ...messagesOf(turns.slice(summed.length)),
    ];
    return { messages, summary: text };
  }

  /** An edit of an earlier message deletes what the summary tells of, and with it the summary. */
  private knownSummary(): Summary | null {
    const { message, parts } = this.around;
    const { rolling_summary, summary_up_to_message_id } =
      parts.rows.threads.read(message.threadId) ?? {};
    const last = parts.rows.synced.read("messages", String(summary_up_to_message_id));
    if (!rolling_summary || last?.thread_id !== message.threadId) return null;
    const turnOrder = Number(last.turn_order);
    return turnOrder < message.turnOrder ? { text: String(rolling_summary), turnOrder } : null;
  }

  /** The first request stands whole before the summary. */
  private opening(summary: Summary | null): ChatCompletionMessageParam[] {
    if (!summary) return [];
    const { message, parts } = this.around;
    const request = parts.rows.messages.firstAsked(message.threadId);
    return [
      { role: "user", content: request?.text || "(Files without a word.)" },
      { role: "assistant", content: `(What has happened since, in short:)\n\n${summary.text}` },
    ];
  }

  /** None if the message lies in another thread, or is gone. */
  private turnOf(messageId: string | null): EarlierTurn[] {
    const { message, parts } = this.around;
    const row = parts.rows.synced.read("messages", String(messageId));
    if (row?.thread_id !== message.threadId || messageId === message.id) return [];
    return this.turnsBetween(Number(row.turn_order) - 1, Number(row.turn_order) + 1);
  }

  /** Without these two, oldest first. */
  private turnsBetween(before: number, behind: number): EarlierTurn[] {
    const { message, parts } = this.around;
    const answerRows = new AnswerRows(parts.service.database);
    const found = parts.service.database.all(
      `SELECT id, role, turn_order FROM messages
       WHERE thread_id = ? AND turn_order > ? AND turn_order < ?
       ORDER BY turn_order, global_message_order`,
      [message.threadId, before, behind],
    );
    const turns = new Map<unknown, EarlierTurn>();
    for (const { id, role, turn_order } of found) {
      const lastId = String(id);
      const turn = turns.get(turn_order) ?? { lastId, messages: [] };
      turns.set(turn_order, turn);
      turn.lastId = lastId;
      if (role === "assistant") {
        const segments = parts.rows.replies.segmentsOf(lastId);
        turn.messages.push(...replyMessages(segments, answerRows.of(lastId)));
      } else {
        const asked = parts.rows.messages.userMessage(lastId);
        if (asked) turn.messages.push({ role: "user", content: userContent(asked) });
      }
    }
    return [...turns.values()];
  }
}

function messagesOf(turns: readonly EarlierTurn[]): ChatCompletionMessageParam[] {
  return turns.flatMap(({ messages }) => messages);
}
