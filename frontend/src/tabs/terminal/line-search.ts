import { SearchAddon } from "@xterm/addon-search";
import type { Terminal } from "@xterm/xterm";

/** Where a search has arrived. It hands on one object from row to row. */
interface Position {
  startRow: number;
  startCol: number;
}

/** What the addon has no public name for. */
interface Insides {
  _terminal: Terminal;
  /** The text of a line by its first row, and where in it each of its rows begins. */
  _linesCache?: Record<number, [text: string, rowStarts: number[]] | undefined>;
  _findInLine(term: string, position: Position, options?: object, isUpwards?: boolean): unknown;
  _bufferColsToStringOffset(startRow: number, columns: number): number;
}

const insides = SearchAddon.prototype as unknown as Insides;

/**
 * Searches a line that fills thousands of rows as fast as any other text. On its way down the addon does so anew for
 * each of these rows, and it goes through all cells up to a match to look for the next one.
 */
export class LineSearch extends SearchAddon {
  private position: Position | null = null;

  protected _findInLine(this: this & Insides, ...search: Parameters<Insides["_findInLine"]>) {
    const [, position, , isUpwards] = search;
    const isNext = position === this.position;
    this.position = position;
    const isWrapped = () => this._terminal.buffer.active.getLine(position.startRow)?.isWrapped;
    // The search has had it with the row in which its line begins.
    if (!isUpwards && isNext && isWrapped()) return undefined;
    while (!isUpwards && isWrapped()) {
      position.startRow--;
      position.startCol += this._terminal.cols;
    }
    return insides._findInLine.apply(this, search);
  }

  protected _bufferColsToStringOffset(this: this & Insides, startRow: number, columns: number) {
    const { cols } = this._terminal;
    const [, rowStarts = [0]] = this._linesCache?.[startRow] ?? [];
    const rows = Math.min(Math.floor(columns / cols), rowStarts.length - 1);
    const rest = [startRow + rows, columns - rows * cols] as const;
    return (rowStarts[rows] ?? 0) + insides._bufferColsToStringOffset.apply(this, [...rest]);
  }
}
