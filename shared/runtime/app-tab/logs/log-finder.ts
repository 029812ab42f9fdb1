import { action, computed, observable, observableRef } from "mobx";
import type { FindBarStore, FindDriver } from "../../find/find-bar-store.ts";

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
    this.search(null);
  }

  next() {
    this.step(1);
  }

  prev() {
    this.step(-1);
  }

  stop() {
    this.search(null, "");
  }

  /** To be called after each change of the lines. */
  refresh() {
    if (this.find.query) this.search(this.activeLine);
  }

  /** The match after a line that has gone takes its place. */
  @action private search(activeLine: number | null, query = this.find.query) {
    const text = query.trim().toLowerCase();
    const found = this.lines().filter(({ message }) => message.toLowerCase().includes(text));
    this.matches = text ? found.map(({ number }) => number) : [];
    const next = this.matches.find((number) => number >= (activeLine ?? 0));
    this.activate(next ?? this.matches.at(-1) ?? null);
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
