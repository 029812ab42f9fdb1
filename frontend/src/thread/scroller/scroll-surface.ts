export interface Viewport {
  scrollTop: number;
  height: number;
  width: number;
  /** The height of all that stands above the list. */
  above: number;
}

/** Tells how far below the top of its row something is now, or null when it is gone. */
export type Locator = () => number | null;

/** The scrolling box, as `ScrollPosition` knows it. Its list is never taller or shorter than it is told. */
export interface ScrollSurface {
  /** Null while it is hidden. */
  viewport(): Viewport | null;
  /** Of the rows that are drawn. */
  rowHeights(): Iterable<[key: string, height: number]>;
  /** Marks the text that stands so far below the top of a drawn row. */
  markText(key: string, inset: number): Locator | null;
  layOut(listHeight: number, firstRowTop: number): void;
  /** Answers where the box has gone, which rounds and clamps. */
  scrollTo(top: number): number;
}
