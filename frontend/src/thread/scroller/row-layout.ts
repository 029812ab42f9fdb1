export interface Keyed {
  key: string;
}

/** Rounding in the browser's rectangles, which grows with the distance from the top. */
const noisePx = 0.1;

/** Where each row of a list begins: by its measured height if it has ever been drawn, else by an estimate. */
export class RowLayout<Row extends Keyed> {
  rows: readonly Row[] = [];
  private readonly indexes = new Map<string, number>();
  private readonly measured = new Map<string, number>();
  private heights: number[] = [];
  /** One more than there are rows. Worked out when asked for, so a change near the end is cheap. */
  private readonly offsets = [0];
  private validOffsets = 1;

  constructor(private readonly estimate: (row: Row) => number) {}

  get totalHeight(): number {
    return this.offsetOf(this.rows.length);
  }

  setRows(rows: readonly Row[]) {
    const before = this.rows;
    let kept = 0;
    while (kept < rows.length && rows[kept]?.key === before[kept]?.key) kept++;
    this.rows = rows;

    const leaving = before.slice(kept);
    for (const { key } of leaving) this.indexes.delete(key);
    this.heights.length = kept;
    for (const row of rows.slice(kept)) {
      this.indexes.set(row.key, this.heights.length);
      this.heights.push(this.measured.get(row.key) ?? this.estimate(row));
    }
    for (const { key } of leaving) if (!this.indexes.has(key)) this.measured.delete(key);
    this.validOffsets = Math.min(this.validOffsets, kept + 1);
  }

  /** Answers whether that is news. */
  setHeight(key: string, height: number): boolean {
    const index = this.indexOf(key);
    const known = this.measured.get(key) ?? Infinity;
    if (index < 0 || Math.abs(height - known) < noisePx) return false;
    this.measured.set(key, height);
    this.heights[index] = height;
    this.validOffsets = Math.min(this.validOffsets, index + 1);
    return true;
  }

  indexOf(key: string): number {
    return this.indexes.get(key) ?? -1;
  }

  heightOf(index: number): number {
    return this.heights[index] ?? 0;
  }

  offsetOf(index: number): number {
    const { offsets } = this;
    for (let next = this.validOffsets; next <= index; next = ++this.validOffsets) {
      offsets[next] = (offsets[next - 1] as number) + this.heightOf(next - 1);
    }
    return offsets[index] ?? 0;
  }

  /** The row at an offset; the first or the last one for an offset outside the list. */
  indexAt(offset: number): number {
    let low = 0;
    let high = this.rows.length - 1;
    while (low < high) {
      const middle = (low + high + 1) >> 1;
      if (this.offsetOf(middle) <= offset) low = middle;
      else high = middle - 1;
    }
    return low;
  }
}
