import { blocks, elementOf, leaveBoldOut, wordsIn } from "./pasted-blocks.ts";

/** Mails use tables to place their parts. A single cell is one for who has copied it. */
export function isLayout(table: HTMLTableElement): boolean {
  const rows = [...table.rows];
  const isColumn = rows.every(({ cells }) => cells.length <= 1);
  return (
    /^(none|presentation)$/.test(table.getAttribute("role") ?? "") ||
    table.querySelector("table") !== null ||
    (isColumn && (rows.length <= 1 || Boolean(table.parentElement?.closest("table"))))
  );
}

/** Leaves what stands in the cells. Words that stood side by side do so in a line. */
export function unwrap(table: HTMLTableElement) {
  const rows = [...table.rows];
  const isCell = rows.length === 1 && rows[0]?.cells.length === 1;
  if (isCell) return table.replaceWith(...(rows[0]?.cells[0]?.childNodes ?? []));
  const parts = rows.flatMap((row) => {
    const cells = [...row.cells];
    const contents = cells.map((cell) => [...cell.childNodes]);
    if (row.querySelector(blocks)) return contents.map((nodes) => elementOf(table, "div", nodes));
    const words = contents.flatMap((nodes) => [...nodes, " "]);
    return elementOf(table, "p", words);
  });
  table.replaceWith(...parts);
}

/** Rows of single cells, each with the words of a line or several. */
export function simplify(table: HTMLTableElement) {
  const rows = placesOf(table);
  const columns = [...new Set(rows.flatMap((row) => [...row.keys()]))].sort((a, b) => a - b);
  const aligns = columns.map((column) => alignOf(rows.map((row) => row.get(column))));
  const lines = rows.map((row) => {
    const cells = columns.map((column, index) => {
      const cell = row.get(column) ?? elementOf(table, "td");
      if (row === rows[0]) leaveBoldOut(cell);
      for (const name of ["colspan", "rowspan", "colwidth", "data-colwidth", "align"]) {
        cell.removeAttribute(name);
      }
      // Else the styles of the page would say it again.
      cell.style.setProperty("text-align", aligns[index] ?? "start", "important");
      joinBlocks(cell);
      return cell;
    });
    return elementOf(table, "tr", cells);
  });
  if (table.caption) table.before(elementOf(table, "p", [...table.caption.childNodes]));
  table.replaceWith(elementOf(table, "table", [elementOf(table, "tbody", lines)]));
}

/** The cells of each row by the columns that they begin in. */
function placesOf(table: HTMLTableElement): Map<number, HTMLTableCellElement>[] {
  /** For each column, the row that a cell from above ends before. */
  let ends: number[] = [];
  const rows = [...table.rows].filter(({ style }) => style.display !== "none");
  return rows
    .map((row, index) => {
      if (row.parentElement !== rows[index - 1]?.parentElement) ends = [];
      const places = new Map<number, HTMLTableCellElement>();
      let column = 0;
      for (const cell of row.cells) {
        while ((ends[column] ?? 0) > index) column++;
        places.set(column, cell);
        const end = index + (cell.rowSpan || Number.POSITIVE_INFINITY);
        for (let count = cell.colSpan; count > 0; count--) ends[column++] = end;
      }
      return places;
    })
    .filter(({ size }) => size > 0);
}

/** Markdown aligns whole columns. The head goes along with what stands below it. */
function alignOf([head, ...others]: readonly (HTMLTableCellElement | undefined)[]): string | null {
  const filled = others.filter((cell) => cell?.textContent.trim());
  const aligns = (filled.length > 0 ? filled : [head]).map((cell) => {
    const [own] = (cell ? [cell, ...cell.children] : []).flatMap((element) => {
      const { style } = element as HTMLElement;
      return style?.textAlign || element.getAttribute("align") || [];
    });
    return own;
  });
  const [first] = aligns;
  const isOne = (first === "right" || first === "center") && aligns.every((one) => one === first);
  return isOne ? first : null;
}

/** A cell has the words of one paragraph, with one end of a line between those that were several. */
function joinBlocks(cell: HTMLElement) {
  for (const list of cell.querySelectorAll("ol")) {
    [...list.children].forEach((item, index) => {
      const [first] = wordsIn(item);
      first?.before(`${item.getAttribute("value") ?? list.start + index}. `);
    });
  }
  for (const block of [...cell.querySelectorAll<HTMLElement>(blocks)].reverse()) {
    const words = elementOf(cell, "span", [...block.childNodes]);
    // They can say that the words are bold.
    words.className = block.className;
    words.style.cssText = block.style.cssText;
    block.replaceWith(elementOf(cell, "br"), words, elementOf(cell, "br"));
  }
  const words = wordsIn(cell);
  const isEnd = (node?: Node) => !node || node instanceof HTMLBRElement;
  const first = words.findIndex((node) => !isEnd(node));
  words.forEach((node, index) => {
    if (isEnd(node) && (index < first || isEnd(words[index + 1]))) node.remove();
  });
}
