import { afterAll, beforeEach, describe, expect, test } from "vitest";
import { NodeSqlite } from "#platform/sync-engine/node/node-sqlite.ts";
import { prepareTables } from "#platform/sync-engine/tables.ts";
import type { SqlRow } from "../engine.ts";
import { compareMessageOrder } from "../message-order.ts";
import { SYNC_SCHEMA, type TableName } from "../schema.ts";
import { deriveSegmentId } from "../segment-id.ts";
import { selectDeployJobs } from "./apps.ts";
import { selectHistoryUrlsPage } from "./browser-history.ts";
import { selectDriveItemNames } from "./drive.ts";
import { selectListings } from "./fs-listings.ts";
import { insertMessage, updateMessageSendStatus } from "./message-changes.ts";
import * as messages from "./messages.ts";
import { selectStreamingMirrorMessage } from "./mirrored-replies.ts";
import { selectPendingPathChanges } from "./reviewed-changes.ts";
import * as search from "./search.ts";
import * as segments from "./segments.ts";
import { selectSessionSpaces } from "./spaces.ts";
import { type Fragment, noQuery, type Query } from "./sql.ts";
import { createStreamStateTable, isReplacedMirror } from "./stream-mirror.ts";
import * as threads from "./threads.ts";

const sqlite = new NodeSqlite(":memory:");
prepareTables(sqlite, SYNC_SCHEMA);
sqlite.run(...createStreamStateTable);
beforeEach(() => {
  sqlite.run("BEGIN");
  return () => sqlite.run("ROLLBACK");
});
afterAll(() => sqlite.close());

const run = ([sql, params]: Query) => sqlite.run(sql as string, params).rows;
const idsOf = (query: Query) => run(query).map(({ id }) => id);

function add(table: TableName, ...rows: SqlRow[]) {
  for (const row of rows) {
    const names = Object.keys(row).map((name) => `"${name}"`);
    const marks = names.map(() => "?");
    sqlite.run(`INSERT INTO ${table} (${names}) VALUES (${marks})`, Object.values(row));
  }
}

describe("every builder", () => {
  type Built = Query | Query[] | Fragment;
  type Builder = Built | ((...inputs: unknown[]) => Built);
  const files = import.meta.glob<Record<string, Builder>>(["./*.ts", "!./sql.ts", "!./*.test.ts"], {
    eager: true,
  });

  const file = { type: "container", spaceId: "s", containerId: "c", path: "p" };
  /** For those that do not make do with texts. */
  const inputs: Record<string, unknown[]> = {
    deleteMirrorMessages: [isReplacedMirror],
    reviseAgent: ["a", { name: "Ada" }],
    addFsEntries: ["c", new Map(), 1],
    replaceFsEntries: ["c", new Map(), 1],
    selectCachedText: [file],
    selectDeployJobs: ["app", 5],
    selectIsCached: ["c", "", new Map(), new Map()],
    selectListings: [[{ containerId: "c", path: "" }]],
    selectSessionSpaces: [{ type: "user", userId: "u" }],
    writeCachedText: ["i", file, "", 1],
    writeFsDirMeta: ["c", "", new Map(), 1],
    selectThreadWindowMessages: ["t", [1, 2], [{ messageId: "m", orders: [0, 1] }], ["n"]],
  };

  const planOf = ([name, build]: [string, Builder]) => {
    const built =
      typeof build === "function" ? build(...(inputs[name] ?? Array(6).fill("x"))) : build;
    // A fragment is no statement by itself.
    if ("text" in built) return [];
    const statements = (Array.isArray(built[0]) ? built : [built]) as Query[];
    const steps = statements.flatMap(([sql]) => sqlite.run(`EXPLAIN QUERY PLAN ${sql}`).rows);
    return steps.map(({ detail }) => `${name}: ${detail}`);
  };

  test("gives SQL that fits the schema", () => {
    const builders = Object.values(files).flatMap((file) => Object.entries(file));
    expect(builders.length).toBeGreaterThan(100);
    for (const builder of builders) expect(() => planOf(builder), builder[0]).not.toThrow();
  });

  test("of threads, messages and segments finds its rows by an index", () => {
    const names = [
      "threads",
      "thread-changes",
      "messages",
      "message-changes",
      "mirrored-replies",
      "segments",
    ];
    const builders = names.flatMap((name) => Object.entries(files[`./${name}.ts`] ?? {}));
    const steps = builders.flatMap(planOf);
    expect(steps.filter((step) => /SCAN (?!CONSTANT|json_each|\(subquery)/.test(step))).toEqual([]);
    // By the thread alone, it would go through all of a long one.
    const ofLongTables = steps.filter((step) => /SEARCH (m|messages|s|segments) /.test(step));
    expect(ofLongTables.filter((step) => step.endsWith("(thread_id=?)"))).toEqual([]);
  });
});

test.each<[string, Query]>([
  ["a missing id", threads.selectSidebarThreads("space", null)],
  ["an empty id", threads.selectThreadById("")],
  ["an empty list", selectDriveItemNames([])],
  ["no turns", messages.selectThreadWindowMessages("t", [])],
  ["no directories", selectListings([])],
  ["no session", selectSessionSpaces(null)],
  ["no app, whatever the limit", selectDeployJobs(null, 0)],
])("there is no query for %s", (_, query) => {
  expect(query).toEqual(noQuery);
});

test.each([0, 1.5])("%d is no limit for deploy jobs", (limit) => {
  expect(() => selectDeployJobs("app", limit)).toThrow("must be a positive integer");
});

describe("the sidebar", () => {
  const thread = (id: string, agentId = "a") => {
    return { id, title: id, spaceId: "s", userId: "u", agentId, time: 1 };
  };
  const sidebar = () => idsOf(threads.selectSidebarThreads("s", "u"));

  test("has an agent's main thread and those with a place, of which a new one takes none", () => {
    add("agents", { id: "a", space_id: "s" });
    threads.ensureMainThread(thread("main")).forEach(run);
    threads.ensureMainThread(thread("of an agent that has gone", "gone")).forEach(run);
    run(threads.insertSidebarThread(thread("of b", "b")));
    for (const [id, sidebar_slot] of [
      ["old", 5],
      ["hidden", null],
    ] as const) {
      add("threads", { id, space_id: "s", user_id: "u", agent_id: "a", sidebar_slot });
    }
    for (const id of "123456") run(threads.insertSidebarThread(thread(id)));
    expect(sidebar().sort()).toEqual([..."123456", "main", "of b", "old"]);
  });

  test("gets an archived main thread back", () => {
    add("threads", { id: "main", space_id: "s", user_id: "u", mode: "plan", archived_at: 1 });
    threads.ensureMainThread({ ...thread("main"), title: "New name" }).forEach(run);
    expect(sidebar()).toEqual(["main"]);
    expect(run(threads.selectThreadById("main"))).toMatchObject([
      { title: "New name", mode: "plan", is_main: 1, visibility: "private" },
    ]);
  });
});

describe("messages", () => {
  const owner = { threadId: "t", spaceId: "s", userId: "u", time: 1 };

  test("come in one order from the database and from a sort, those without a turn too", () => {
    const row = (id: string, order: number | null, time: number) => {
      return {
        id,
        thread_id: "t",
        global_message_order: order,
        turn_order: order,
        created_at: time,
      };
    };
    const ordered = [
      row("z", 2, 9),
      row("y", 3, 8),
      row("x", null, 1),
      row("a", null, 2),
      row("b", null, 2),
    ];
    add("messages", ...ordered.toReversed(), row("earlier", 1, 0));
    add("messages", { ...row("elsewhere", null, 0), thread_id: "other" });
    expect(run(messages.selectThreadWindowMessages("t", [2, 3]))).toMatchObject(ordered);
    expect(run(messages.selectThreadWindowMessages("t"))).toHaveLength(6);
    expect(ordered.toReversed().sort(compareMessageOrder)).toEqual(ordered);
  });

  test.each<[messages.SegmentRequest[], string[], number[]]>([
    [[], [], [3]],
    [[{ messageId: "m", orders: [2, 0] }], [""], [0, 2, 3]],
    [[{ messageId: "other", orders: [1] }], ["other"], [3]],
    [[], ["m"], [0, 1, 2, 3]],
  ])("carry their recent segments, those of %j and all of %j", (requests, whole, expected) => {
    add("messages", { id: "m", thread_id: "t", turn_order: 1 });
    for (const order of [3, 1, 0, 2]) {
      add("segments", { id: `s${order}`, message_id: "m", order, is_recent: Number(order === 3) });
    }
    const [message] = run(messages.selectThreadWindowMessages("t", [1], requests, whole));
    expect(JSON.parse(message?._segments as string)).toMatchObject(
      expected.map((order) => ({ order })),
    );
  });

  test("hand their turn to their segments, and keep their config when their files go", () => {
    run(
      insertMessage({
        ...owner,
        id: "m",
        role: "user",
        turnOrder: 7,
        files: [1],
        config: {},
      }),
    );
    run(
      segments.insertSegment({
        ...owner,
        id: "s",
        messageId: "m",
        type: "text",
        content: "",
        order: 0,
      }),
    );
    expect(run(["SELECT turn_order FROM segments", []])).toEqual([{ turn_order: 7 }]);

    const stored = () => run(["SELECT send_status, files, config FROM messages", []]);
    run(updateMessageSendStatus("m", "failed"));
    expect(stored()).toEqual([{ send_status: "failed", files: "[1]", config: "{}" }]);
    run(updateMessageSendStatus("m", "ready", []));
    expect(stored()).toEqual([{ send_status: "ready", files: null, config: "{}" }]);
  });

  test("take the place of their local copy", () => {
    add("streaming_messages", { id: "m", thread_id: "t" });
    expect(idsOf(selectStreamingMirrorMessage("t"))).toEqual(["m"]);
    add("messages", { id: "m", thread_id: "t" });
    expect(idsOf(selectStreamingMirrorMessage("t"))).toEqual([]);
  });

  test("show their automations without a look at other calls, which may be no JSON", () => {
    const call = { thread_id: "t", type: "tool_call" };
    add("segments", { ...call, id: "broken", content: "{" });
    add("segments", { ...call, id: "automation", content: '{"name":"automation"}' });
    expect(idsOf(segments.selectAutomationToolSegments("t"))).toEqual(["automation"]);
    sqlite.exec("ANALYZE segments");
    const [index] = run(["SELECT stat FROM sqlite_stat1 WHERE idx LIKE '%by_thread_type'", []]);
    expect(Number.parseInt(String(index?.stat), 10), "rows in the index").toBe(1);
  });

  test.each([
    [0, "AB", "aa"],
    [1, "00", "02"],
    [254, "00", "ff"],
    [256, "00", "01"],
  ])("give segment %d of %s… the id %s…", (index, before, after) => {
    const rest = "CDEF00-0000-4000-8000-00000000000A";
    expect(deriveSegmentId(before + rest, index)).toBe(after + rest);
  });
});

test("threads are found by any form of their letters and by signs, the last message first", () => {
  const titles = ["Café 100%", "cafe 1000", "CAFÉ", "Tea_time", "Ünder Ёлка"];
  for (const [age, title] of titles.entries()) {
    const times = { last_message_at: 9 - age, created_at: 0, updated_at: age };
    add("threads", { id: title, title, space_id: "s", user_id: "u", ...times });
  }
  const found = (pattern: string) => idsOf(search.searchRootThreads("s", "u", pattern));
  expect(found("%cafe%")).toEqual(["Café 100%", "cafe 1000", "CAFÉ"]);
  expect(found("%é%100\\%%")).toEqual(["Café 100%"]);
  expect(found("%\\_%")).toEqual(["Tea_time"]);
  expect(found("%under%елк%")).toEqual(["Ünder Ёлка"]);
  expect(found(`%${"x".repeat(9000)}%`)).toEqual([]);
  expect(idsOf(search.selectRecentRootThreads("s", "u"))).toEqual(titles);
});

test.each([
  ["automations", search.searchAutomations],
  ["secret_collections", search.searchSecretCollections],
  ["secrets", search.searchSecrets],
  ["skills", search.searchSkills],
] as const)("%s are found by any form of their letters and by signs too", (table, find) => {
  for (const name of ["Prüfung 100%", "prufung 1000", null]) {
    add(table, { id: name ?? "-", name, space_id: "s" });
  }
  expect(idsOf(find("s", "%prufung%"))).toHaveLength(2);
  expect(idsOf(find("s", "%100\\%%"))).toEqual(["Prüfung 100%"]);
  expect(find("s", null)).toEqual(noQuery);
});

test("a page of the history is found by any form of the letters in its title", () => {
  const row = {
    url: "https://city.example/",
    title: "İzmir'de Işık",
    space_id: "titled",
    hidden: 0,
  };
  add("browser_history_urls", { id: "city", ...row });
  expect(idsOf(selectHistoryUrlsPage("titled", "izmir", 10))).toEqual(["city"]);
  expect(idsOf(selectHistoryUrlsPage("titled", "ışık", 10))).toEqual(["city"]);
  expect(idsOf(selectHistoryUrlsPage("titled", "isk", 10))).toEqual([]);
  expect(idsOf(selectHistoryUrlsPage("titled", "izmir ışık", 10))).toEqual(["city"]);
});

test("signs of LIKE in a search or a path stand for themselves", () => {
  for (const url of ["100%_\\", "1000a\\", "100%_"]) {
    add("browser_history_urls", { id: url, url, space_id: "s", hidden: 0 });
  }
  expect(idsOf(selectHistoryUrlsPage("s", " 0%_\\ ", 10))).toEqual(["100%_\\"]);
  expect(idsOf(selectHistoryUrlsPage("s", "  ", 10))).toHaveLength(3);

  for (const path of ["prefix/a_b", "prefix/a-b", "prefix/xa_b"]) {
    add("turn_change_paths", {
      id: path,
      path,
      container_id: "c",
      status: "pending",
      type: "storage",
    });
  }
  expect(idsOf(selectPendingPathChanges("c", "a_b"))).toEqual(["prefix/a_b"]);
});
