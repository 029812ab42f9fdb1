/*
 * Drives the mention picker over a fake database and checks which rows it shows, how the selection
 * moves and which answers it drops. The database ignores the search pattern and returns all its
 * rows, so any narrowing seen here happens after the read.
 */
import { expect, test, vi } from "vitest";
import type { SqlRow } from "../../sync/engine.ts";
import { testRuntime } from "../testing.ts";

/**
 * The ids follow the position, so "Lunch" is `t2`.
 */
const threads = ["Old reports", "Report", "Lunch", null].map((title, id) => ({
  id: `t${id}`,
  title,
}));
const items = [{ id: "d1", name: "report (1).pdf", path: "report (1).pdf", type: "file" }];

function startPicker(currentSpaceId: string | null = "home") {
  const getAll = vi.fn(
    async (sql: string): Promise<SqlRow[]> => (sql.includes("drive_items") ? items : threads),
  );
  const { mentions } = testRuntime({
    space: { currentSpaceId },
    session: { user: { id: "anna", email: "" } },
    db: { getAll },
  });
  const shown = () =>
    mentions.rows.map((row) => {
      if (row.kind === "candidate") return row.candidate.label;
      return row.kind === "action" ? row.action.id : "-";
    });
  return { mentions, shown, getAll };
}

// "-" stands for the separator, which appears only between two groups that both have rows.
test.each([
  ["", "home", ["Old reports", "Report", "Lunch", "-", "attach-files"]],
  ["", null, ["attach-files"]],
  ["report", "home", ["Report", "report (1).pdf", "Old reports"]],
  ["rep pdf", "home", ["report (1).pdf"]],
  ["att", "home", ["attach-files"]],
  ["%", "home", []],
  ["...", "home", []],
])("offers for %j in the space %s", async (query, space, rows) => {
  const { mentions, shown } = startPicker(space);
  await mentions.search(query);
  expect(shown()).toEqual(rows);
});

test("drops the answer of a search that a newer one, or a reset, has overtaken", async () => {
  const { mentions, shown, getAll } = startPicker();
  let answer = (_: SqlRow[]) => {};
  getAll.mockReturnValueOnce(new Promise((resolve) => (answer = resolve)));
  const slow = mentions.search("");
  // The slow search must have taken the one-time promise first; otherwise the next search could
  // get it and hang.
  await vi.waitFor(() => expect(getAll).toHaveBeenCalled());
  await mentions.search("lunch");
  answer(threads);
  await slow;
  expect(shown()).toEqual(["Lunch"]);

  const late = mentions.search("report");
  mentions.reset();
  await late;
  expect([shown(), mentions.active]).toEqual([[], false]);
});

test("moves past separators and round the ends", async () => {
  const { mentions } = startPicker();
  await mentions.search("");
  // The rows are three threads (0 to 2), a separator (3) and an action (4). From 0, a step back
  // wraps to 4, the next skips 3 and lands on 2, and the steps forward give 4 and 0.
  const stops = ([-1, -1, 1, 1] as const).map((delta) => {
    mentions.move(delta);
    return mentions.selectedIndex;
  });
  expect(stops).toEqual([4, 2, 4, 0]);
});

test("stays closed for the search that inserting a selection causes", async () => {
  const { mentions, shown } = startPicker();
  const [candidate] = await mentions.search("lunch");
  // Searches again while the selection is being handled, as a change of the text would.
  const insert = vi.fn(() => mentions.search("lunch"));
  mentions.setSelectHandler(insert);
  if (candidate) await mentions.select(candidate);
  expect(insert).toHaveBeenCalledWith(expect.objectContaining({ threadId: "t2" }));
  expect(shown()).toEqual([]);
});
