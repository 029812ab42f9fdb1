import { expect, test, vi } from "vitest";
import type { SqlRow } from "../../../sync/engine.ts";
import { testRuntime } from "../../testing.ts";
import { categoryLabel } from "./mention-rows.ts";

const threads = ["Old reports", "Report", "Lunch", null].map((title, id) => ({
  id: `t${id}`,
  title,
}));
const items = [
  { id: "d1", name: "report (1).pdf", path: "report (1).pdf", type: "file" },
  { id: "d2", name: "Weather", path: "Weather", type: "app" },
];
const tables: Record<string, SqlRow[]> = {
  threads,
  drive_items: items,
  skills: [{ id: "s1", name: "Mail", description: "Keeps a key" }],
  automations: [{ id: "a1", name: "Rotate keys", enabled: 0 }],
  secret_collections: [{ id: "c1", name: "Keys" }],
  secrets: [{ id: "k1", name: "Key", service: "ssh" }],
  fs_entries: [{ container_drive_item_id: "d1", name: "keys.txt" }],
};

function startPicker(currentSpaceId: string | null = "home", atService: SqlRow[] = []) {
  const getAll = vi.fn(
    async (sql: string): Promise<SqlRow[]> => tables[/FROM (\w+)/.exec(sql)?.[1] ?? ""] ?? [],
  );
  const browserTabs: SqlRow[] = [];
  const runtime = testRuntime({
    space: { currentSpaceId },
    api: { rpc: { get: async () => Response.json({ threads: atService }) } as never },
    session: { user: { id: "anna", email: "" } },
    db: { getAll },
    computerSettings: {
      async whenRead() {},
      computerLabelMap: new Map([["c1", "Office"]]),
      terminalSessions: [{ id: "sh1", computer_id: "c1", cwd: "/srv/logs", shell: null }],
      browserTabs: browserTabs as never,
    },
  });
  const { mentions, panes } = runtime;
  panes.work.tabs.openTab({ type: "browser", url: "https://a.test", title: "On the weather" });
  panes.setActivePane("work");
  const shown = () =>
    mentions.rows.map((row) => {
      if (row.kind === "candidate") return row.candidate.label;
      if (row.kind === "category") return `${categoryLabel(row.categoryId)} >`;
      return row.kind === "action" ? row.action.id : "-";
    });
  return { mentions, panes, browserTabs, shown, getAll };
}

const browsing = [
  "On the weather",
  "Weather",
  "report (1).pdf",
  "-",
  "attach-files",
  "-",
  "Terminal >",
  "Tabs >",
  "Apps >",
  "Threads >",
];

test.each([
  ["", "home", browsing],
  ["", null, ["attach-files"]],
  ["report", "home", ["Report", "report (1).pdf", "Old reports"]],
  ["rep pdf", "home", ["report (1).pdf"]],
  ["weather", "home", ["On the weather", "Weather"]],
  ["key", "home", ["Key", "Keys", "keys.txt", "Rotate keys", "Mail"]],
  ["logs", "home", ["Office · bash"]],
  ["att", "home", ["attach-files"]],
  ["%", "home", []],
  ["...", "home", []],
])("offers for %j in the space %s", async (query, space, rows) => {
  const { mentions, shown } = startPicker(space);
  await mentions.search(query);
  expect(shown()).toEqual(rows);
});

test("offers a page that another tab shows before apps and files", async () => {
  const { mentions, panes, browserTabs, shown } = startPicker();
  const { tabs } = panes.work;
  const tab = tabs.openTab({ type: "browser", url: "https://b.test", title: "Tides" });
  if (tab.type === "browser") browserTabs.push({ id: tab.browserTabId, computer_id: "c1" });
  tabs.openTab({ type: "browser", url: "https://c.test", title: "Maps" });
  await mentions.search("");
  expect(shown().slice(0, 4)).toEqual(["Maps", "Tides", "Weather", "-"]);
});

test("a thread that the service alone knows comes last, and moves no choice", async () => {
  const { mentions, shown } = startPicker("home", [
    { id: "old", title: "First report" },
    ...threads,
  ]);
  await mentions.search("first report");
  expect(shown()).toEqual([]);
  await vi.waitFor(() => expect(shown()).toContain("First report"));

  await mentions.search("report");
  const found = shown();
  mentions.move(1);
  await vi.waitFor(() =>
    expect(shown().slice(found.length, found.length + 2)).toEqual(["-", "First report"]),
  );
  expect([shown().slice(0, found.length), mentions.selectedIndex]).toEqual([found, 1]);
});

test("offers only the actions that the field can carry out", async () => {
  const { mentions, shown } = startPicker();
  await mentions.search("att", []);
  expect(shown()).toEqual([]);
  await mentions.search("att", ["attach-files"]);
  expect(shown()).toEqual(["attach-files"]);
});

test("drops the answer of a search that a newer one, or a reset, has overtaken", async () => {
  const { mentions, shown, getAll } = startPicker();
  let answer = (_: SqlRow[]) => {};
  getAll.mockReturnValueOnce(new Promise((resolve) => (answer = resolve)));
  const slow = mentions.search("");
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

test("opens and closes a category without reading anything", async () => {
  const { mentions, shown, getAll } = startPicker();
  await mentions.search("");
  getAll.mockClear();
  mentions.openCategory("threads");
  expect(shown()).toEqual(["Old reports", "Report", "Lunch", "Untitled"]);
  mentions.closeCategory();
  expect([shown(), shown()[mentions.selectedIndex]]).toEqual([browsing, "Threads >"]);
  await vi.dynamicImportSettled();
  expect(getAll).not.toHaveBeenCalled();

  mentions.openCategory("apps");
  await mentions.search("lunch");
  expect([shown(), mentions.openCategoryId]).toEqual([["Lunch"], null]);
});

test("keeps its rows and stops searching when a search fails", async () => {
  const { mentions, shown, getAll } = startPicker();
  await mentions.search("lunch");
  getAll.mockRejectedValueOnce(new Error("closed"));
  await expect(mentions.search("report")).rejects.toThrow("closed");
  expect([shown(), mentions.searching]).toEqual([["Lunch"], false]);
});

test("moves past separators and round the ends", async () => {
  const { mentions } = startPicker();
  await mentions.search("");
  const stops = ([-1, -1, 1, 1] as const).map((delta) => {
    mentions.move(delta);
    return mentions.selectedIndex;
  });
  expect(stops).toEqual([9, 8, 9, 0]);
});

test("stays closed for the search that inserting a selection causes", async () => {
  const { mentions, shown } = startPicker();
  const [candidate] = await mentions.search("lunch");
  const insert = vi.fn(() => mentions.search("lunch"));
  mentions.setSelectHandler(insert);
  if (candidate) await mentions.select(candidate);
  expect(insert).toHaveBeenCalledWith(expect.objectContaining({ threadId: "t2" }));
  expect(shown()).toEqual([]);
});
