/*
 * Checks how the list filters, forgets, opens and creates skills, on a runtime whose database,
 * session and service are fakes. `openList` starts the list and hands it three rows through the
 * callback that its watch registered, so no query runs. The tests then act on the list and look at
 * what was fetched and which tab config was opened.
 */
import { observable, runInAction } from "mobx";
import { expect, onTestFinished, test, vi } from "vitest";
import type { SqlRow } from "../../../sync/engine.ts";
import type { OnRows } from "../../ground/db/query.ts";
import { testAuth, testRuntime } from "../../testing.ts";
import { SkillsList } from "./skills-list.ts";

/**
 * Spread into one row alone: "trains" has a file, the other two have none, and that decides
 * whether `openSkill` asks the service.
 */
const place = { container_drive_item_id: "files", file_path: "skills/Trains/SKILL.md" };
const skills: SqlRow[] = [
  { id: "untitled", name: "", description: null, always_active: 1 },
  { id: "letters", name: "Letters", description: "In my own tone", always_active: 0 },
  { id: "trains", name: "Trains", description: "Books a seat", always_active: 1, ...place },
];

/** The list of a page in the space "home", whose service answers a request for a skill's file so. */
function openList(answer = Response.json({ containerId: "files", filePath: "new/SKILL.md" })) {
  // Keeps the callbacks of the watches, so that rows can be delivered by hand.
  const deliveries: OnRows[] = [];
  // Observable, because the list has to notice when a test changes the space.
  const space = observable({ currentSpaceId: "home" as string | null });
  const openResource = vi.fn();
  // The same response object answers each call, and its body can be read only once.
  const fetch = vi.fn(async (_url: unknown, _init?: RequestInit) => answer);
  const runtime = testRuntime(
    {
      space,
      panes: { navigation: { openResource } as never },
      session: { user: { id: "anna", email: "" } },
      db: {
        watchRows(_sql: string, _params: unknown, onRows: OnRows) {
          deliveries.push(onRows);
          return () => {};
        },
        insert: vi.fn(),
        update: vi.fn(),
      },
    },
    { auth: testAuth("token"), fetch: fetch as never },
  );
  const list = new SkillsList(runtime);
  list.init();
  // Runs after a failed test too, so that neither the watch nor the token outlives it.
  onTestFinished(() => {
    list.close();
    runtime.auth.clearToken();
  });
  runInAction(() => deliveries.at(-1)?.(skills));
  // `opened` looks at the mock when it is called, not now, and gives undefined while nothing was
  // opened.
  return { list, fetch, space, opened: () => openResource.mock.lastCall?.[0].config };
}

const named = (list: SkillsList) => list.filteredSkills.map(({ name }) => name);

test.each([
  ["always", "", ["Untitled", "Trains"]],
  ["always", "   ", ["Untitled", "Trains"]],
  ["always", "SEAT", ["Trains"]],
  // Blanks around it are part of the text.
  ["always", " seat", ["Trains"]],
  ["always", "  seat", []],
  ["always", "letters", []],
  ["conditional", "tone", ["Letters"]],
] as const)('the filter %s with the search "%s" leaves %j', (filter, search, names) => {
  const { list } = openList();
  list.setFilter(filter);
  list.setSearch(search);
  expect(named(list)).toEqual(names);
  // The counts are of all skills, so they stay the same whatever filter and search leave.
  expect([list.alwaysActiveCount, list.conditionalCount]).toEqual([2, 1]);
});

test("the skills of one space are not shown in the next", () => {
  const { list, space } = openList();
  // Nobody delivers rows for "work", so any skill still listed would be one of "home".
  runInAction(() => (space.currentSpaceId = "work"));
  expect([list.isRead, list.allSkills]).toEqual([false, []]);
});

test("a skill opens as its file, which is made where there is none", async () => {
  const { list, fetch, opened } = openList();
  // Skips "letters"; the entries stand in the order of the delivered rows.
  const [untitled, , trains] = list.allSkills;
  await list.openSkill(trains as never);
  const ofTrains = { containerId: "files", filePath: "skills/Trains/SKILL.md" };
  expect(opened()).toEqual({ type: "file", spaceId: "home", ...ofTrains });
  expect(fetch).not.toHaveBeenCalled();

  // Without a stored path the service is asked, and the path in its answer is the one that opens.
  await list.openSkill(untitled as never);
  expect(String(fetch.mock.lastCall?.[0])).toMatch(/\/spaces\/home\/skills\/untitled\/init$/);
  expect(opened()).toMatchObject({ containerId: "files", filePath: "new/SKILL.md" });
});

test("a double click makes one skill, and the next click another", async () => {
  const { list, fetch } = openList();
  // Both calls come before the first answer and share one request. Once that is settled, the next
  // call sends its own.
  await Promise.all([list.createSkill(), list.createSkill()]);
  expect(fetch).toHaveBeenCalledTimes(1);
  await list.createSkill();
  expect(fetch).toHaveBeenCalledTimes(2);
});

test.each([
  ["a refusal", Response.json({ error: "no" }, { status: 500 })],
  ["an answer without a path", Response.json({ containerId: "files" })],
])("%s opens nothing", async (_what, answer) => {
  const { list, opened } = openList(answer);
  // "untitled" has no file, so whether anything opens depends on the answer alone.
  await list.openSkill(list.allSkills[0] as never);
  expect(opened()).toBeUndefined();
});
