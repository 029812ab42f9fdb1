import type { ChatCompletionMessageParam } from "openai/resources/chat/completions";

/** What is left of a long answer of a tool when there is no more room for it. */
const shortenedChars = 500;

export function sizeOf(value: unknown): number {
  return JSON.stringify(value).length;
}

/** The first one, and those behind it that have room too: a small model gets the tools that most work is done with. */
export function fitting<Item>(items: readonly Item[], room: number): Item[] {
  let size = 0;
  const end = items.findIndex((item, place) => {
    size += sizeOf(item);
    return place > 0 && size > room;
  });
  return end < 0 ? [...items] : items.slice(0, end);
}

/** Keeps the newest messages whole, and shortens what tools have answered before them until all have room. */
export function shortened(
  messages: readonly ChatCompletionMessageParam[],
  room: number,
): ChatCompletionMessageParam[] {
  let left = room;
  return messages
    .toReversed()
    .map((message) => {
      left -= sizeOf(message);
      const { content, role } = message;
      if (left >= 0 || role !== "tool" || typeof content !== "string") return message;
      if (content.length <= shortenedChars) return message;
      const start = content.slice(0, shortenedChars);
      return {
        ...message,
        content: `${start}\n[The rest is no longer here. Call the tool again if you need it.]`,
      };
    })
    .reverse();
}
