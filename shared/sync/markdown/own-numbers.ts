import type { Token } from "markdown-it";

/** Those that have a dot behind the day, and English, where some write one. */
const languages = "cs da de de-AT en et fi fo hr is lv nb sk sl sr sr-Latn".split(" ");

let months: Set<string> | undefined;

/**
 * Gives a `value` to each item whose number belongs to what it says, and so stays when others come and go: to days,
 * and where the numbers of a list don't count.
 */
export function noteOwnNumbers(tokens: readonly Token[]) {
  const open: { item: Token; words: string }[][] = [];
  tokens.forEach((token, index) => {
    const { type } = token;
    if (type === "ordered_list_open" || type === "bullet_list_open") open.push([]);
    if (type === "list_item_open") {
      open.at(-1)?.push({ item: token, words: tokens[index + 2]?.content ?? "" });
    }
    if (type === "bullet_list_close") open.pop();
    if (type !== "ordered_list_close") return;
    const list = open.pop() ?? [];
    const numbers = list.map(({ item }) => Number(item.info));
    if (
      !areOwnNumbers(
        numbers,
        list.map(({ words }) => words),
      )
    )
      return;
    for (const { item } of list) item.attrSet("value", item.info);
  });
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

/** Such as "4. January: Smith" and "5. January: Jones", also while somebody writes the next one. */
function areDays(items: readonly string[]): boolean {
  const [month, ...others] = items.map((words) => /^\p{L}+/u.exec(words)?.[0].toLowerCase());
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
  return months.has(word);
}
