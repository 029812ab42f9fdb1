import { blocks, wordsIn } from "./document/pasted-blocks.ts";

const digits = "0123456789+-−=()";
const raisedDigits = "⁰¹²³⁴⁵⁶⁷⁸⁹⁺⁻⁻⁼⁽⁾";
const loweredDigits = "₀₁₂₃₄₅₆₇₈₉₊₋₋₌₍₎";

/** Writes what an element raises or lowers with letters that stand so by themselves: else 10⁵ would be 105. */
export function moveDigits(element: HTMLElement) {
  // Many pages raise them by other styles, and so say "baseline".
  const isMoved = /^su[bp]$/.test(element.localName);
  const place = isMoved ? element.localName : element.style.verticalAlign;
  const moved = place.startsWith("sup") ? raisedDigits : place === "sub" ? loweredDigits : null;
  // Several notes have a "," or "–" between them. Cents may begin with a comma, and can be read as they are.
  if (!moved || !/^[\s\d+\-−=()]+([,–][\s\d+\-−=()]+)*$/.test(element.textContent)) return;
  for (const text of wordsIn(element)) {
    if (!(text instanceof Text)) continue;
    text.data = text.data.replace(/\S/g, (sign) => moved[digits.indexOf(sign)] ?? sign);
  }
}

/**
 * A text that was copied without its markup, but with the raised and lowered digits that the same lines have in this. Where
 * two lines differ in nothing else, nobody could tell which is which, and they stay as they are.
 */
export function withMovedDigits(text: string, markupLines: string[]): string {
  const lines = new Map<string, string>();
  for (const line of markupLines) {
    const [key, signs] = [unmoved(line), line.replace(/\s/g, "")];
    lines.set(key, (lines.get(key) ?? signs) === signs ? signs : key);
  }
  return text.replace(/[^\r\n]+/g, (line) => {
    const signs = lines.get(unmoved(line)) ?? "";
    let index = 0;
    return line.replace(/\S/g, (sign) => {
      const shown = signs.charAt(index++);
      return placeOf(shown) < 0 ? sign : shown;
    });
  });
}

/** Among the digits as they stand on the line. */
const placeOf = (sign: string) =>
  sign ? Math.max(raisedDigits.indexOf(sign), loweredDigits.indexOf(sign)) : -1;

const unmoved = (line: string) =>
  line
    .replace(/\s/g, "")
    .replace(/[⁰-₎²³¹]/g, (sign) => digits[placeOf(sign)] ?? sign)
    .replaceAll("−", "-");

/** The lines of a markup, with its raised and lowered digits. The cells of a row may stand in one, or in several. */
export function linesOfMarkup(markup: string): string[] {
  if (!/<su[bp]|vertical-align:\s*su[bp]/i.test(markup)) return [];
  const { body } = new DOMParser().parseFromString(markup, "text/html");
  for (const element of body.querySelectorAll<HTMLElement>("sup, sub, [style]"))
    moveDigits(element);
  const rows = Array.from(body.querySelectorAll("tr"), ({ textContent }) => textContent);
  const lineEnd = "\u2028";
  for (const line of body.querySelectorAll(`${blocks}, br, td, th`)) {
    line.before(lineEnd);
    line.after(lineEnd);
  }
  return [...rows, ...body.textContent.split(lineEnd)];
}
