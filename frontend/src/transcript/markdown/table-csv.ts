import { formatTenths } from "#shared/locale/number-texts.ts";
import { type ElementNode, isElement } from "#shared/sync/markdown/nodes.ts";
import { walkVisibleText } from "#shared/sync/markdown/visible-text.ts";

function childrenOf(parents: readonly ElementNode[], ...tags: string[]): ElementNode[] {
  return parents.flatMap(({ children }) => children.filter((child) => isElement(child, ...tags)));
}

export function bodyRowCount(table: ElementNode): number {
  return childrenOf([table], "tbody")[0]?.children.length ?? 0;
}

export function tableRowsOf(table: ElementNode): string[][] {
  return childrenOf(childrenOf([table], "thead", "tbody"), "tr").map((row) =>
    childrenOf([row], "th", "td").map((cell) => walkVisibleText([cell]).text.trim()),
  );
}

/** To other programs "−5" is no number, and would be missing in their sums. */
const withHyphen = (shown: string) => shown.replace(/^−(?=\d)/, "-");

export function toCsv(rows: readonly string[][], separator = ","): string {
  const quoted = (shown: string) => {
    const cell = withHyphen(shown);
    return /[",;\r\n]/.test(cell) ? `"${cell.replaceAll('"', '""')}"` : cell;
  };
  // Readers skip an empty line, so a row of one empty cell needs its quotes.
  return rows.map((cells) => `${cells.map(quoted).join(separator) || '""'}\r\n`).join("");
}

/** For spreadsheets, which part a pasted text at its tabs alone. */
export function toHtmlTable(rows: readonly string[][]): string {
  // One of them would else begin a new row with each line of a cell.
  const lineEnd = '<br style="mso-data-placement: same-cell">';
  const written = (shown: string) =>
    withHyphen(shown).replaceAll("&", "&amp;").replaceAll("<", "&lt;").replaceAll("\n", lineEnd);
  const lines = rows.map((cells) => cells.map((cell) => `<td>${written(cell)}</td>`).join(""));
  return `<table>${lines.map((line) => `<tr>${line}</tr>`).join("")}</table>`;
}

/**
 * For programs that open such a file with the settings of their user: without a byte order mark they take it for one in
 * an older encoding, and where numbers have a comma, a semicolon separates them.
 */
export function toCsvFile(rows: readonly string[][]): string {
  return `\uFEFF${toCsv(rows, formatTenths(0).includes(",") ? ";" : ",")}`;
}
