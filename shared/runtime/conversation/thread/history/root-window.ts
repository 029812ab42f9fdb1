import { action, observableRef } from "mobx";
import { ROOT_PAGE_SIZE } from "../../../../sync/definitions/heads.ts";
import { alignRootPage, maxRootPages } from "./page-keys.ts";

type Bound = number | null;

/**
 * The root pages that a reader has open, each by its end: always the newest, and those around whatever
 * was read. Pages may be missing between them.
 */
export class RootWindow {
  /** Besides the newest. */
  @observableRef private accessor held: readonly number[] = [];

  /** Newest first. */
  pageEnds(newest: Bound, oldest: Bound): number[] {
    if (newest === null || oldest === null || newest < oldest) return [];
    const [newestEnd, oldestEnd] = [alignRootPage(newest), alignRootPage(oldest)];
    return [newestEnd, ...this.held.filter((end) => end < newestEnd && end >= oldestEnd)];
  }

  /** Of too many pages, those that are farthest from these go. Answers whether some did. */
  @action hold(...ends: number[]): boolean {
    const [nearest = 0] = ends;
    const distance = (end: number) => Math.abs(end - nearest);
    const wanted = [...new Set([...ends, ...this.held])].sort((a, b) => distance(a) - distance(b));
    this.held = wanted.slice(0, maxRootPages - 1).sort((a, b) => b - a);
    return wanted.length > this.held.length;
  }

  @action releaseBefore(turnOrder: number) {
    this.held = this.held.filter((end) => end >= turnOrder);
  }

  /** The end of the page before the oldest one; null when there is none. */
  nextOlder(newest: Bound, oldest: Bound): Bound {
    const next = Number(this.pageEnds(newest, oldest).at(-1)) - ROOT_PAGE_SIZE;
    return next >= Number(oldest) ? next : null;
  }
}
