import { setImmediate } from "node:timers/promises";
import { searchPattern } from "#shared/sync/find-occurrences.ts";
import type { ToolOutput } from "#shared/types/chat.ts";
import { withoutLinkTargets } from "#shared/url/markdown-links.ts";
import { isNoFailure } from "../../apps/releases/process-failures.ts";
import type { Database } from "../../database.ts";
import type { UserMessage } from "../rows/message-rows.ts";

const maxHits = 20;
const maxWords = 8;
const takenAtOnce = 1_000;

/** What is told of a text before and behind each word that was found, in characters. */
const excerptMargin = 100;

/** Some languages of East Asia have no blanks between their words, so there each letter counts as one. */
const lettersWithoutBlanks =
  /[\p{scx=Han}\p{scx=Hiragana}\p{scx=Katakana}\p{scx=Thai}\p{scx=Lao}\p{scx=Khmer}\p{scx=Myanmar}]/gu;

/** "The", "in" and "and" are letters before a word in Hebrew and Arabic. */
const joinedWords = [
  { script: /^\p{sc=Hebr}/u, letters: "ה ב ל מ ש ו כ וה שה מה וב ול ומ" },
  { script: /^\p{sc=Arab}/u, letters: "ال و ب ل ف ك لل وال بال فال كال" },
];

/** Few texts have such letters, and a look for them takes less than a call from SQL. */
const searchableText = `iif(s.content ->> 'text' GLOB '*[\u0e00-\u109f\u1780-\u17ff\u2e80-\u{3ffff}]*',
  searchable(s.content ->> 'text'), s.content ->> 'text')`;

/**
 * Finds the texts that hold all of some words in the threads of a user. Its index takes up what has
 * changed each hour and when it is asked, so neither writing nor asking reads whole threads.
 */
export class ThreadSearch {
  constructor(private readonly database: Database) {
    database.function("searchable", (text) => searchable(String(text ?? "")));
  }

  /** The newest hits in the space of a message, outside its own turn. Where there are more, the `total` is larger. */
  async find(query: string, asking: UserMessage): Promise<ToolOutput> {
    // After an update this may be all that was ever written, and others have to be served meanwhile.
    while (this.catchUp()) await setImmediate();
    const words = (query.match(/[\p{L}\p{N}][\p{L}\p{M}\p{N}]*/gu) ?? []).slice(0, maxWords);
    const hits = words.length > 0 ? this.hits(words, asking) : [];
    const items = hits.slice(0, maxHits);
    const lines = items.map(({ title, text }) => `${title}: ${text}`);
    return { content: lines.join("\n") || "Nothing was found.", items, total: hits.length };
  }

  private hits(words: string[], { userId, spaceId, threadId, turnOrder }: UserMessage) {
    const found = this.database.all(
      `SELECT s.thread_id, s.message_id, s.created_at, t.title, s.content ->> 'text' AS text
       FROM segment_words w
         CROSS JOIN row_versions v ON v.row = w.rowid
         CROSS JOIN segments s ON s.id = v.id
         CROSS JOIN threads t ON t.id = s.thread_id
       WHERE segment_words MATCH ? AND s.user_id = ? AND t.user_id = s.user_id AND t.space_id = ?
         AND NOT (t.id = ? AND s.turn_order IS ?)
         AND ${isNoFailure} AND (t.id = ? OR t.visibility IS NOT 'incognito')
       ORDER BY w.rowid DESC LIMIT ${maxHits + 1}`,
      [words.map(beginningsOf).join(" AND "), userId, spaceId, threadId, turnOrder, threadId],
    );
    const patterns = words.map((word) => searchPattern(word));
    return found.map(({ thread_id, message_id, created_at, title, text }) => ({
      threadId: thread_id,
      messageId: message_id,
      createdAt: created_at,
      title,
      text: excerptOf(String(text), patterns),
    }));
  }

  /** Takes some of what has changed into the index, and answers whether there was any. */
  catchUp(): boolean {
    const isNews = `table_name = 'segments' AND version > (SELECT version FROM segment_words_state)`;
    return this.database.derivedTransaction(() => {
      const [last] = this.database.all(
        `SELECT max(version) AS version FROM
           (SELECT version FROM row_versions WHERE ${isNews} ORDER BY version LIMIT ${takenAtOnce})`,
      );
      if (!last?.version) return false;
      const changed = `${isNews} AND version <= ${last.version}`;
      this.database.exec(`
        DELETE FROM segment_words WHERE rowid IN (SELECT row FROM row_versions WHERE ${changed});
        INSERT INTO segment_words (rowid, text)
        SELECT v.row, ${searchableText} FROM row_versions v CROSS JOIN segments s ON s.id = v.id
        WHERE ${changed} AND s.type = 'text' AND json_valid(s.content) ORDER BY v.row;
        UPDATE segment_words_state SET version = ${last.version}`);
      return true;
    });
  }
}

/** What stands around the first place of each word, on one line. */
function excerptOf(text: string, words: readonly RegExp[]): string {
  const line = withoutLinkTargets(text).replace(/\s+/g, " ").trim();
  const places = words.map((word) => line.search(word)).sort((a, b) => a - b);
  let excerpt = "";
  let end = 0;
  for (const place of places) {
    const start = Math.max(place - excerptMargin, end);
    if (start > end) excerpt += "…";
    end = Math.max(place + excerptMargin, end);
    excerpt += line.slice(start, end);
  }
  // Half an emoji may be left where it is cut.
  return `${excerpt}${end < line.length ? "…" : ""}`.replace(/\p{Cs}/gu, "");
}

/** For the index: what a word that is sought may begin with. */
function beginningsOf(word: string): string {
  const joined = joinedWords.find(({ script }) => script.test(word))?.letters.split(" ") ?? [];
  const beginnings = ["", ...joined].map((letters) => `"${letters}${searchable(word)}"*`);
  return `(${beginnings.join(" OR ")})`;
}

function searchable(text: string): string {
  return text.replace(lettersWithoutBlanks, " $& ");
}
