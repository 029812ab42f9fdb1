/*
 * Runs the same searches through the addon's own `SearchAddon` and through `LineSearch` and
 * compares what each returns and selects, then counts how often rows are read in one very long
 * line. Both tests get their emulator from `startSearch`, which replaces the selection methods of
 * a headless terminal with a variable, as there is no view to select in.
 */
import { SearchAddon } from "@xterm/addon-search";
import { Terminal } from "@xterm/headless";
import type { ITerminalAddon } from "@xterm/xterm";
import { afterAll, expect, test, vi } from "vitest";
import { LineSearch } from "./line-search.ts";

// Before the addon is imported.
vi.hoisted(() => {
  vi.stubGlobal("self", globalThis);
  // The addon forgets its lines after a while, when other tests run.
  vi.stubGlobal("window", { setTimeout: () => 1, clearTimeout() {} });
});
afterAll(() => void vi.unstubAllGlobals());

/** An emulator without a view, which only remembers what is selected in it. */
async function startSearch(search: SearchAddon, text: string) {
  const terminal = new Terminal({ cols: 20, rows: 5, scrollback: 5000, allowProposedApi: true });
  await new Promise<void>((resolve) => terminal.write(text, resolve));
  let found: [column: number, row: number, size: number] | null = null;
  Object.assign(terminal, {
    onWriteParsed: () => ({ dispose() {} }),
    clearSelection: () => {
      found = null;
    },
    getSelectionPosition() {
      if (!found) return undefined;
      const [x, y, size] = found;
      const end = x + size;
      // With 20 columns, a match of 6 cells at column 18 ends at 24, which becomes column 4 of the
      // next row.
      return { start: { x, y }, end: { x: end % 20, y: y + Math.floor(end / 20) } };
    },
    select: (...selected: [number, number, number]) => {
      found = selected;
    },
  });
  terminal.loadAddon(search as unknown as ITerminalAddon & Parameters<Terminal["loadAddon"]>[0]);
  return { terminal, found: () => found, close: () => terminal.dispose() };
}

test("each match is found where the addon finds it, in lines of many rows too", async () => {
  // One repeat is 18 characters but 20 cells, since each of the two wide characters takes two, so
  // it fills exactly one row and text offsets drift from columns by two per row.
  const long = "abc needle 漢字 def ".repeat(12);
  // The 7 cells of the first word and 13 of filler fill a row, so the second match starts at
  // column 0 of a wrapped row.
  const text = `first needle\r\n${long}\r\n\r\nneedle ${"x".repeat(13)}needle\r\n${long}end`;
  const ways = await Promise.all(
    [new SearchAddon(), new LineSearch()].map(async (search) => {
      const { close, found } = await startSearch(search, text);
      // Each call goes on from the selection the last one left, so the order matters and one wrong
      // step shows in those after it.
      const path = ["needle", "end", "d", "字 d", "nothing"].flatMap((term) => [
        ...Array.from({ length: 40 }, () => [search.findNext(term, { regex: true }), found()]),
        ...Array.from({ length: 40 }, () => [search.findPrevious(term, { regex: true }), found()]),
      ]);
      close();
      return path;
    }),
  );
  expect(ways[1]).toEqual(ways[0]);
});

test("a line of many rows is gone through once, whatever is searched for", async () => {
  const search = new LineSearch();
  // 40,000 characters at 20 columns make 2000 rows, which the scrollback of 5000 holds; the limit
  // below leaves five reads for each.
  const { close, terminal } = await startSearch(search, `${"abcdefghij".repeat(4000)}\r\n`);
  const read = vi.spyOn(Object.getPrototypeOf(terminal.buffer.active), "getLine");
  search.findNext("nothing");
  // Of 2000 rows.
  expect(read.mock.calls.length).toBeLessThan(10_000);
  read.mockRestore();
  close();
});
