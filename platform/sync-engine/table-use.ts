import type { Sqlite } from "./sqlite.ts";

export interface TableUse {
  reads: ReadonlySet<string>;
  /** Also those that triggers write. Empty for a statement that changes the schema. */
  writes: ReadonlySet<string>;
}

/**
 * Knows which tables a statement reads and writes: SQLite lists the b-trees that its program opens.
 * This also finds tables behind views, triggers and full-text search.
 */
export class TableUses {
  /** Texts with values written into them would otherwise collect for ever. */
  private static readonly limit = 1000;

  private readonly known = new Map<string, TableUse>();
  private rootPages = new Map<number, string>();

  constructor(private readonly sqlite: Sqlite) {}

  of(sql: string): TableUse {
    const known = this.known.get(sql);
    if (known) return known;
    if (this.known.size >= TableUses.limit) this.known.clear();
    const use = this.explain(sql);
    this.known.set(sql, use);
    return use;
  }

  /** To call after the schema has changed. */
  forget() {
    this.known.clear();
    this.rootPages.clear();
  }

  private explain(sql: string): TableUse {
    const reads = new Set<string>();
    const writes = new Set<string>();
    for (const { opcode, p1, p2, p3, p4 } of this.program(sql)) {
      if (opcode === "AutoCommit" || opcode === "Savepoint") {
        throw new Error("Transactions are begun and ended by the engine alone");
      }
      const isMain = p3 === 0;
      if (opcode === "OpenRead" && isMain) reads.add(this.tableAt(p2 as number));
      else if (opcode === "OpenWrite" && isMain) writes.add(this.tableAt(p2 as number));
      // DELETE without a condition empties the b-tree without opening it.
      else if (opcode === "Clear" && p2 === 0) writes.add(this.tableAt(p1 as number));
      else if (opcode === "VOpen") reads.add(this.virtualTable(p4 as string));
      else if (opcode === "VUpdate") writes.add(this.virtualTable(p4 as string));
    }
    return { reads, writes };
  }

  private program(sql: string) {
    return /^\s*EXPLAIN\b/i.test(sql) ? [] : this.sqlite.run(`EXPLAIN ${sql}`).rows;
  }

  private tableAt(rootPage: number): string {
    if (this.rootPages.size === 0) {
      const { rows } = this.sqlite.run(
        "SELECT rootpage, tbl_name FROM sqlite_schema WHERE rootpage > 0",
      );
      this.rootPages = new Map(rows.map((row) => [row.rootpage as number, row.tbl_name as string]));
      this.rootPages.set(1, "sqlite_schema");
    }
    return this.rootPages.get(rootPage) ?? "";
  }

  /** A program names a virtual table by its address in memory only. */
  private virtualTable(address: string): string {
    const { rows } = this.sqlite.run(
      "SELECT name FROM sqlite_schema WHERE type = 'table' AND rootpage = 0",
    );
    const found = rows.find(({ name }) =>
      this.program(`SELECT * FROM "${name}"`).some(({ p4 }) => p4 === address),
    );
    return (found?.name as string | undefined) ?? address;
  }
}
