import { action, computed, observable, observableRef } from "mobx";
import { searchPattern } from "../../../../sync/find-occurrences.ts";
import type { FindBarStore, FindDriver } from "../../../workspace/find/find-bar-store.ts";

interface SearchedLine {
  /** Stays with the line, whatever comes and goes. */
  number: number;
  message: string;
}

/** Finds lines of a log that goes on meanwhile. The active match stays with its line. */
export class LogFinder implements FindDriver {
  /** The numbers of the lines with a match, upwards. */
  @observableRef accessor matches: readonly number[] = [];
  @observable accessor activeLine: number | null = null;

  constructor(
    private readonly find: FindBarStore,
    private readonly lines: () => readonly SearchedLine[],
  ) {}

  @computed get matchingLines(): ReadonlySet<number> {
    return new Set(this.matches);
  }

  setQuery() {
    this.show(this.findIn(this.lines()), null);
  }

  next() {
    this.step(1);
  }

  prev() {
    this.step(-1);
  }

  stop() {
    this.show([], null);
  }

  /** Looks at the lines that have come, and forgets those before `oldest`. */
  take(added: readonly SearchedLine[], oldest: number) {
    if (!this.find.query) return;
    const found = [...this.matches, ...this.findIn(added)];
    this.show(
      found.filter((number) => number >= oldest),
      this.activeLine,
    );
  }

  private findIn(lines: readonly SearchedLine[]): number[] {
    const text = this.find.query.trim();
    if (!text) return [];
    const pattern = searchPattern(text);
    return lines.flatMap(({ message, number }) => (message.search(pattern) < 0 ? [] : number));
  }

  /** The match after a line that has gone takes its place. */
  @action private show(matches: readonly number[], activeLine: number | null) {
    this.matches = matches;
    const next = matches.find((number) => number >= (activeLine ?? 0));
    this.activate(next ?? matches.at(-1) ?? null);
  }

  @action private step(by: 1 | -1) {
    const { activeLine, matches } = this;
    const place = activeLine === null ? -1 : matches.indexOf(activeLine);
    this.activate(matches.at((place + by) % matches.length) ?? null);
  }

  private activate(line: number | null) {
    this.activeLine = line;
    const place = line === null ? 0 : this.matches.indexOf(line) + 1;
    this.find.applyResult(place, this.matches.length, true);
  }
}
