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

/**
 * Shortens what tools have answered, the oldest first, where the messages outgrow the room. Each time it makes room for
 * many more: whatever follows a change is read anew by the endpoint, at full price.
 */
export function shortened(
  messages: readonly ChatCompletionMessageParam[],
  room: number,
): ChatCompletionMessageParam[] {
  const fitted = [...messages];
  let size = 0;
  let next = 0;
  for (const [place, message] of messages.entries()) {
    size += sizeOf(message);
    if (size <= room) continue;
    for (; next < place && size > room / 2; next++) {
      const long = messages[next] as ChatCompletionMessageParam;
      const short = withoutResult(long);
      fitted[next] = short;
      if (short !== long) size -= sizeOf(long) - sizeOf(short);
    }
  }
  return fitted;
}

function withoutResult(message: ChatCompletionMessageParam): ChatCompletionMessageParam {
  const { content, role } = message;
  if (role !== "tool" || typeof content !== "string" || content.length <= shortenedChars)
    return message;
  const start = content.slice(0, shortenedChars);
  return {
    ...message,
    content: `${start}\n[The rest is no longer here. Call the tool again if you need it.]`,
  };
}
