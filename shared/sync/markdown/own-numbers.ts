import type { Token } from "markdown-it";

/** Those that have a dot behind the day, and English, where some write one. */
const languages = "cs da de de-AT en et fi fo hr is lv nb sk sl sr sr-Latn".split(" ");

let months: Set<string> | undefined;

/** Months also stand as numbers. */
const firstWord = /^(?:\p{L}+|\d+(?=\\?\.(?!\S)))/u;

/** Some short names of months are common words elsewhere, as in "Des pommes" and "Pro: cheap". */
const otherWord = /^(May \p{Ll}|([Dd]es|[Pp]ro|[Ss]vi|[Tt]ra)(?![.\p{L}]))/u;

/**
 * Gives a `value` to each item whose number belongs to what it says, and so stays when others come and go: to days,
 * and where the numbers of a list don't count.
 */
export function noteOwnNumbers(tokens: readonly Token[]) {
  const open: { items: Token[]; words: string[] }[] = [];
  tokens.forEach((token, index) => {
    const { type } = token;
    if (type === "ordered_list_open" || type === "bullet_list_open") {
      open.push({ items: [], words: [] });
    } else if (type === "list_item_open") {
      open.at(-1)?.items.push(token);
      open.at(-1)?.words.push(wordsOf(token, tokens[index + 1], tokens[index + 2]));
    } else if (type === "ordered_list_close" || type === "bullet_list_close") {
      const { items = [], words = [] } = open.pop() ?? {};
      const numbers = items.map(({ info }) => Number(info));
      if (type === "bullet_list_close" || !areOwnNumbers(numbers, words)) return;
      for (const item of items) item.attrSet("value", item.info);
    }
  });
}

/** "5. 1. Jones" reads as an item that holds a list of one. */
function wordsOf(item: Token, inner?: Token, first?: Token): string {
  const isDate =
    inner?.type === "ordered_list_open" &&
    inner.map?.[0] === item.map?.[0] &&
    inner.map?.[1] === first?.map?.[1];
  return (isDate ? `${first?.info}.` : first?.content) ?? "";
}

/** `items` are the words behind the numbers. */
export function areOwnNumbers(numbers: readonly number[], items: readonly string[]): boolean {
  return !isCount(numbers) || areDays(items);
}

/** "1. 2. 3.", or the same number before each item. */
function isCount([first = 1, second = first + 1, ...others]: readonly number[]): boolean {
  const step = second - first;
  const isRegular = others.every((number, index) => number === second + step * (index + 1));
  return isRegular && (step === 0 || step === 1);
}

/** Such as "4. January: Smith" and "5. 1. Jones", also while somebody writes the next one. */
function areDays(items: readonly string[]): boolean {
  const [month, ...others] = items.map((words) =>
    otherWord.test(words) ? undefined : firstWord.exec(words)?.[0].toLowerCase(),
  );
  const alike = others.filter((word) => word === month).length;
  return month !== undefined && alike > 0 && alike * 2 >= others.length && isMonth(month);
}

function isMonth(word: string): boolean {
  months ??= new Set(
    languages.flatMap((language) =>
      (["long", "short"] as const).flatMap((month) => {
        const format = new Intl.DateTimeFormat(language, { day: "numeric", month });
        return Array.from({ length: 12 }, (_, index) => {
          const [name = ""] = /\p{L}+/u.exec(format.format(new Date(2027, index, 4))) ?? [];
          return name.toLowerCase();
        });
      }),
    ),
  );
  return months.has(word) || Number(word) <= 12;
}
