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

export function toCsv(rows: readonly string[][], separator = ","): string {
  const quoted = (shown: string) => {
    // To other programs "−5" is no number, and would be missing in their sums.
    const cell = shown.replace(/^−(?=\d)/, "-");
    return /[",;\r\n]/.test(cell) ? `"${cell.replaceAll('"', '""')}"` : cell;
  };
  // Readers skip an empty line, so a row of one empty cell needs its quotes.
  return rows.map((cells) => `${cells.map(quoted).join(separator) || '""'}\r\n`).join("");
}

/**
 * For programs that open such a file with the settings of their user: without a byte order mark they take it for one in
 * an older encoding, and where numbers have a comma, a semicolon separates them.
 */
export function toCsvFile(rows: readonly string[][]): string {
  return `\uFEFF${toCsv(rows, formatTenths(0).includes(",") ? ";" : ",")}`;
}
