import { z } from "zod";
import { isLike } from "#shared/sync/queries/like.ts";
import { escapeLike, fragment, sql } from "#shared/sync/queries/sql.ts";
import { noSuchMessage } from "../../rows/message-rows.ts";
import { action, type Tool } from "./tool.ts";
import { beginningOf } from "./tool-results.ts";

const maxThreads = 20;

interface Hit {
  title: string;
  text: string;
  threadId: string;
  messageId: string;
}

export const spaceSearch: Tool = {
  name: "space_search",
  about: "Searches the user's conversations in this space.",
  actions: {
    messages: action({
      about: "the newest messages that hold all of these words",
      input: { query: z.string().min(1) },
      async run({ query }, { around }) {
        const found = await around.search(query);
        const lines = ((found.items ?? []) as unknown as Hit[]).map(
          ({ title, text, threadId, messageId }) =>
            `${title}: ${text} (message ${messageId} in the thread ${threadId})`,
        );
        return { ...found, content: lines.join("\n") || "Nothing was found." };
      },
    }),

    threads: action({
      about: "the conversations whose title holds a text, or the newest ones",
      input: { query: z.string().default("") },
      run({ query }, { service, message: { spaceId, userId } }) {
        const [statement, values] = sql`
          SELECT id, title, count(*) OVER () AS total FROM threads
          WHERE space_id = ${spaceId} AND user_id = ${userId} AND visibility IS NOT 'incognito'
            AND ${isLike(fragment`title`, `%${escapeLike(query)}%`)}
          ORDER BY last_message_at DESC LIMIT ${maxThreads}`;
        const found = service.database.all(statement, [...values]);
        const lines = found.map(({ id, title }) => `${title} (thread ${id})`);
        const total = Number(found[0]?.total ?? 0);
        const rest = "Name more of the title.";
        const content = beginningOf(lines, maxThreads, rest, total);
        return { content: content || "Nothing was found.", total };
      },
    }),

    message: action({
      about: "the whole text of a message",
      input: { messageId: z.string() },
      run({ messageId }, { service: { database }, message: { spaceId, userId } }) {
        const found = database.all(
          `SELECT s.content ->> 'text' AS text FROM segments s JOIN threads t ON t.id = s.thread_id
           WHERE s.message_id = ? AND s.type = 'text' AND t.space_id = ? AND t.user_id = ?
             AND t.visibility IS NOT 'incognito' ORDER BY s."order"`,
          [messageId, spaceId, userId],
        );
        if (found.length === 0) throw noSuchMessage();
        return found.map(({ text }) => text).join("\n\n");
      },
    }),
  },
};
