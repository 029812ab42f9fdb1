import { areOwnNumbers } from "#shared/sync/markdown/own-numbers.ts";
import { elementOf, wordsIn } from "./pasted-blocks.ts";

/**
 * Word processors and their mails give each item as a paragraph that begins with its sign. Signs that markdown doesn't
 * have stay in the text.
 */
export function readOfficeLists(content: DocumentFragment) {
  /** The lists that the last item lies in, from the outermost one on. */
  let open: { list: Element; level: number }[] = [];
  for (const line of content.querySelectorAll<HTMLElement>('p[style*="mso-list:"]')) {
    const [, depth] = /mso-list:[^;]*level(\d)/.exec(line.getAttribute("style") ?? "") ?? [];
    // "Ignore" may stand behind an end of a line.
    const sign = line.querySelector('[style*="mso-list:"]');
    if (!depth || !sign) continue;
    const level = Number(depth);
    const label = sign.textContent.trim();
    sign.remove();
    if (line.previousElementSibling !== open[0]?.list) open = [];
    open = open.filter((one) => one.level <= level);
    const [, number] = /^(\d+)[.)]$/.exec(label) ?? [];
    // A bullet is a single sign, and may be a letter of another font, such as "o".
    const isText = !number && /\p{N}|../u.test(label);
    if (isText) {
      line.prepend(`${label} `);
      open = open.filter((one) => one.level < level);
      open.at(-1)?.list.lastElementChild?.append(line);
      continue;
    }
    const type = number ? "ol" : "ul";
    const last = open.at(-1);
    if (last?.level !== level || last.list.localName !== type) {
      if (last?.level === level) open.pop();
      const list = elementOf(line, type);
      if (number) list.setAttribute("start", number);
      const item = open.at(-1)?.list.lastElementChild;
      if (item) item.append(list);
      else line.before(list);
      open.push({ list, level });
    }
    open.at(-1)?.list.append(elementOf(line, "li", [line]));
  }
}

/** Of an item: "1.", "2a.", "(b)", "aa)", "iv)" or a dash. */
const itemSign = /^(\(?(\d+\p{L}?|(\p{L})\3?|[ivxl]+)[.)]|[–—•])$/iu;

/** Laws have the sign of an item beside its words, as a term or in a table of its own. */
export function joinSigns(content: DocumentFragment) {
  const row = "table:not(:has(> thead)) > tbody > tr:only-child";
  const signs = content.querySelectorAll(
    `dt:has(+ dd), ${row} > td:first-child:nth-last-child(2):has(> p)`,
  );
  // What lies inside comes first.
  for (const sign of [...signs].reverse()) {
    const text = sign.textContent.trim();
    const [first] = sign.nextElementSibling ? wordsIn(sign.nextElementSibling) : [];
    if (!first || !itemSign.test(text)) continue;
    first.before(`${text} `);
    sign.remove();
  }
}

/** Some programs put a list beside the item that it belongs to. */
export function nestLists(content: DocumentFragment) {
  for (const list of content.querySelectorAll(":is(ul, ol) > :is(ul, ol)")) {
    const { previousElementSibling: item } = list;
    if (item instanceof HTMLLIElement) item.append(list);
  }
}

/** A list of tasks holds nothing else in the editor, so one that has other items too is parted. */
export function readTasks(list: Element) {
  const items = [...list.children].filter((item) => item instanceof HTMLLIElement);
  const tasks = new Set(items.filter(makeTask));
  if (tasks.size === 0) return;
  const start = Number(list.getAttribute("start")) || 1;
  let part: HTMLElement;
  items.forEach((item, index) => {
    const before = items[index - 1];
    const isTask = tasks.has(item);
    if (!before || isTask !== tasks.has(before)) {
      part = elementOf(list, isTask ? "ul" : list.localName);
      if (isTask) part.dataset.type = "taskList";
      else part.setAttribute("start", `${start + index}`);
      list.before(part);
    }
    part.append(item);
  });
  list.remove();
}

/** Answers whether an item begins with a box. Some programs draw it by a picture, and name it as the item's role. */
function makeTask(item: HTMLLIElement): boolean {
  const [first] = wordsIn(item);
  const isBox = item.getAttribute("role") === "checkbox";
  const input = item.querySelector('input[type="checkbox"]');
  const order = input && first?.compareDocumentPosition(input);
  if (!isBox && (!input || order === Node.DOCUMENT_POSITION_FOLLOWING)) return false;
  const isDone = (isBox ? item : input)?.matches('[aria-checked="true"], [checked]') === true;
  item.dataset.type = "taskItem";
  item.dataset.checked = String(isDone);
  input?.remove();
  if (isBox && first instanceof HTMLImageElement) first.remove();
  // The editor takes the first block inside for all the words.
  item.replaceChildren(elementOf(item, "div", [...item.childNodes]));
  return true;
}

/** Some programs give each item its number, also where that only counts. */
export function keepOwnNumbers(list: HTMLOListElement) {
  const items = [...list.children].filter((item) => item instanceof HTMLLIElement);
  // Of a longer list, only its end may have been copied.
  const first = items[0]?.getAttribute("value");
  if (first) list.setAttribute("start", first);
  let next = Number(list.getAttribute("start")) || 1;
  const numbers = items.map((item) => {
    const number = Number(item.getAttribute("value")) || next;
    next = number + 1;
    return number;
  });
  const words = items.map(({ textContent }) => textContent.trim());
  const areOwn = areOwnNumbers(numbers, words);
  items.forEach((item, index) => {
    if (areOwn) item.setAttribute("value", `${numbers[index]}`);
    else item.removeAttribute("value");
  });
}

/** Items with letters or Roman numbers become lines that begin with them. */
export function writeOutLetters(list: HTMLOListElement) {
  const items = [...list.children].filter((item) => item instanceof HTMLLIElement);
  const type =
    list.getAttribute("type") || list.style.listStyleType || items[0]?.style.listStyleType || "";
  const isRoman = /^i$|-roman$/i.test(type);
  if (!isRoman && !/^a$|-(alpha|latin)$/i.test(type)) return;
  const start = Number(list.getAttribute("start")) || 1;
  items.forEach((item, index) => {
    const number = start + index;
    // Browsers show others by their digits, too.
    const hasSign = number > 0 && number < 4000;
    const sign = !hasSign ? `${number}` : isRoman ? romanNumber(number) : lettersOf(number);
    const first = item.firstElementChild;
    const isParagraph = first?.localName === "p" && !first.previousSibling?.textContent?.trim();
    (isParagraph ? first : item).prepend(
      `${/^(I|A|upper)/.test(type) ? sign.toUpperCase() : sign}. `,
    );
    item.replaceWith(elementOf(list, isParagraph ? "div" : "p", [...item.childNodes]));
  });
  list.replaceWith(...list.childNodes);
}

/** As columns of a spreadsheet are named: behind "z" comes "aa". */
function lettersOf(number: number): string {
  const letter = String.fromCharCode(97 + ((number - 1) % 26));
  return number > 26 ? lettersOf(Math.floor((number - 1) / 26)) + letter : letter;
}

const romanSigns = "m 1000 cm 900 d 500 cd 400 c 100 xc 90 l 50 xl 40 x 10 ix 9 v 5 iv 4 i 1";

function romanNumber(number: number): string {
  let rest = number;
  return [...romanSigns.matchAll(/(\w+) (\d+)/g)]
    .map(([, sign = "", value]) => {
      const count = Math.floor(rest / Number(value));
      rest %= Number(value);
      return sign.repeat(count);
    })
    .join("");
}
