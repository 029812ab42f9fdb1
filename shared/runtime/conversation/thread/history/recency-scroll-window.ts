import { action, observable } from "mobx";

type Bound = number | null;

/** The pages of a range that are open: the newest, and those that scrolling up has added. */
export class RecencyScrollWindow {
  @observable accessor pageCount = 1;
  @observable accessor oldestScrolled: Bound = null;

  constructor(
    private readonly pageSize: number,
    /** The end of the page that holds a position. */
    private readonly align = (position: number) => Math.ceil(position / pageSize) * pageSize,
  ) {
    if (pageSize < 1) throw new Error("RecencyScrollWindow pageSize must be >= 1");
  }

  /** Newest first. */
  pageEnds(newest: Bound, oldest: Bound): number[] {
    if (newest === null || oldest === null || newest < oldest) return [];
    const reached = Math.min(newest, this.oldestScrolled ?? newest);
    const lastEnd = this.align(Math.max(oldest, reached));
    const ends: number[] = [];
    for (let end = this.align(newest); end >= lastEnd; end -= this.pageSize) ends.push(end);
    return ends;
  }

  /** The least position in the window. */
  coveredOldest(newest: Bound, oldest: Bound): Bound {
    const lastEnd = this.pageEnds(newest, oldest).at(-1);
    if (lastEnd === undefined || oldest === null) return null;
    return Math.max(oldest, lastEnd - this.pageSize + 1);
  }

  /** Adds one older page; false when there is none. */
  @action grow(newest: Bound, oldest: Bound): boolean {
    const covered = this.coveredOldest(newest, oldest);
    if (covered === null || oldest === null || covered <= oldest) return false;
    this.pageCount++;
    this.oldestScrolled = Math.max(oldest, covered - this.pageSize);
    return true;
  }

  @action reset() {
    this.pageCount = 1;
    this.oldestScrolled = null;
  }
}
