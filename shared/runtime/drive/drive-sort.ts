/**
 * Ranks rows by type first, lower numbers on top, and by name without regard to case within a
 * rank.
 */
const priorities: Record<string, number> = {
  app: 0,
  skill: 0,
  storage: 1,
  folder: 1,
  mount: 1,
  file: 2,
};

const { compare: compareNames } = new Intl.Collator();

/** The order in which the user sees the rows of one level. */
export const driveSortOrder = {
  getPriority(type: string): number {
    // Looks at own keys only, so a type such as "constructor" finds nothing inherited. Unknown
    // types come after files.
    return Object.hasOwn(priorities, type) ? (priorities[type] ?? 9) : 9;
  },

  sortKey(type: string, path: string): string {
    // A folder at "Docs/A" gets "1_docs/a".
    return `${this.getPriority(type)}_${path.toLowerCase()}`;
  },

  compare(typeA: string, nameA: string, typeB: string, nameB: string): number {
    // Names count only when the ranks are equal and their difference is 0.
    return (
      this.getPriority(typeA) - this.getPriority(typeB) ||
      compareNames(nameA.toLowerCase(), nameB.toLowerCase())
    );
  },

  /** In place. */
  sort<Item>(
    items: Item[],
    typeOf: (item: Item) => string,
    nameOf: (item: Item) => string,
  ): Item[] {
    return items.sort((a, b) => this.compare(typeOf(a), nameOf(a), typeOf(b), nameOf(b)));
  },
};
