import type { Env, Token } from "markdown-it";
import { createMarkdownParser } from "#shared/sync/markdown/parse-markdown.ts";

/** What a document shows as its source text: HTML, front matter, footnotes and definitions of links. */
export const sourceToken = "html_block";

const parser = createMarkdownParser({ html: true });
const { ruler } = parser.block;
type BlockRule = ReturnType<typeof ruler.getRules>[number];
type BlockState = Parameters<BlockRule>[0];

/** Stands between two blocks that would be one without it, and shows nowhere. */
export const listSeparator = "<!-- -->";

/** A sign of a list, with the blanks that its line has before and behind it. */
const itemSign = /([-+*]|\d+[.)])([ \t]*)$/;

// With the first block of an item the parser has measured these blanks, and forgets them with the last one.
ruler.before("table", "item-blanks", (state, line) => {
  const item = state.tokens.at(-1);
  if (item?.type !== "list_item_open") return false;
  const start = state.bMarks[line] ?? 0;
  const [, sign = "", blanks = ""] =
    itemSign.exec(state.src.slice(start, start + (state.tShift[line] ?? 0))) ?? [];
  const width = state.blkIndent - state.listIndent - sign.length;
  const known = blanks.includes("\t") ? width : blanks.length;
  // More of them are the indent of a piece of code.
  const own = known > 4 ? 1 : Math.min(known, width);
  item.content = " ".repeat(Math.max(0, width - own)) + item.markup + " ".repeat(own);
  return false;
});

function pushSource(state: BlockState, from: number, to: number) {
  const content = state.getLines(from, to, state.blkIndent, false);
  Object.assign(state.push(sourceToken, "", 0), { content, map: [from, to] });
  state.line = to;
}

const lineOf = (state: BlockState, line: number) =>
  state.src.slice(state.bMarks[line], state.eMarks[line]);

ruler.before("table", "front-matter", (state, start, end, isSilent) => {
  if (start !== 0 || state.level !== 0 || state.env.isPart || lineOf(state, 0) !== "---") {
    return false;
  }
  // Else the line is a rule across the page.
  if (state.isEmpty(1)) return false;
  let line = 1;
  while (line < end && lineOf(state, line).trim() !== "---") line++;
  if (line >= end) return false;
  if (!isSilent) pushSource(state, 0, line + 1);
  return true;
});

export const footnoteStart = /^\[\^[^\]\s]+\]:/;

ruler.before("reference", "footnote", (state, start, end, isSilent) => {
  const words = lineOf(state, start).slice(state.tShift[start] ?? 0);
  if (isSilent || state.parentType === "paragraph" || !footnoteStart.test(words)) return false;
  let next = start + 1;
  while (next < end && !state.isEmpty(next)) next++;
  // Further paragraphs of the note are indented.
  for (let line = next; line < end; line++) {
    if (state.isEmpty(line)) continue;
    if ((state.sCount[line] ?? 0) - state.blkIndent < 4) break;
    next = line + 1;
  }
  pushSource(state, start, next);
  return true;
});

// The parser drops its own tokens of definitions.
ruler.enableOnly(["reference"]);
const [readDefinition] = ruler.getRules("");
ruler.enable(ruler.__rules__.map(({ name }) => name));
ruler.at("reference", (state, start, end, isSilent) => {
  if (!readDefinition?.(state, start, end, isSilent)) return false;
  if (isSilent) return true;
  state.tokens.pop();
  const last = state.tokens.at(-1);
  const isFurther = last?.meta?.isDefinition && last.map?.[1] === start;
  const from = isFurther ? (last.map?.[0] ?? start) : start;
  if (isFurther) state.tokens.pop();
  pushSource(state, from, state.line);
  Object.assign(state.tokens.at(-1) ?? {}, { meta: { isDefinition: true } });
  return true;
});

const inline = parser.inline.ruler;
inline.enableOnly(["link"]);
const [readLink] = inline.getRules("");
inline.enable(inline.__rules__.map(({ name }) => name));
// The parser forgets the name in "[words][name]", which "[name][]" and "[name]" are as well.
inline.at("link", (state, isSilent) => {
  const { pos, tokens } = state;
  const count = tokens.length;
  if (!readLink?.(state, isSilent)) return false;
  if (isSilent) return true;
  const whole = state.src.slice(pos, state.pos);
  const [, reference] =
    /\]\[((?:\\.|[^[\]\\])+)\]$/s.exec(whole) ?? /^\[(.+?)\](?:\[\])?$/s.exec(whole) ?? [];
  const link = tokens.find(({ type }, index) => index >= count && type === "link_open");
  if (link && reference) link.meta = { ...link.meta, reference };
  return true;
});

const startedBox = /^\[~\](?:\s+|$)/;

parser.core.ruler.after("tasks", "started-tasks", ({ tokens }) => {
  tokens.forEach((item, index) => {
    if (item.type !== "list_item_open" || tokens[index + 1]?.type !== "paragraph_open") return;
    const words = tokens[index + 2];
    const box = words && startedBox.exec(words.content);
    if (!box) return;
    item.meta = { checked: false, isStarted: true };
    words.content = words.content.slice(box[0].length);
  });
});

/** The address that a definition gives to a name. */
export function addressNamed(name: string, references: Env["references"]): string | undefined {
  return references?.[parser.utils.normalizeReference(name)]?.href;
}

export function parseDocument(text: string, env: Env): Token[] {
  return parser.parse(text, env);
}
