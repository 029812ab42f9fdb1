/*
 * Runs a service for each test and checks how changes to drive items and skills affect rows, paths
 * and files on the disk. Changes go in as sync uploads or as HTTP requests, and the results are
 * read back from the database, the routes or the disk. The first helpers share one map from an
 * item's first path to its id, so a test can go on naming an item by that path after it has been
 * moved, renamed or deleted. Time moves by hand, which lets a test pass a week in one step.
 */
import { randomUUID } from "node:crypto";
import { existsSync } from "node:fs";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { SqlRow } from "#shared/sync/engine.ts";
import type { SyncUploadOp } from "#shared/sync/upload.ts";
import type { TestService } from "../contract.ts";
import { Database } from "../database.ts";
import { signIn, type TestUser } from "../sync/testing.ts";
import { ask } from "../test-requests.ts";
import { startTestService } from "../testing.ts";

let service: TestService;
let anna: TestUser;
/**
 * Filled by item() alone. A path that is used twice leads to the later item.
 */
let ids: Map<string, string>;

beforeEach(async () => {
  service = await startTestService({ timers: "manual" });
  anna = await signIn(service.url, "anna");
  ids = new Map();
});
afterEach(() => service.close());

/** A new item, which the test knows by its first path from then on. */
function item(path: string, data: SqlRow = {}, user = anna): SyncUploadOp {
  const id = randomUUID();
  ids.set(path, id);
  const name = path.split("/").at(-1) ?? "";
  // What the caller gives comes last and wins, so item("b", { path: "a" }) is known here as "b"
  // but lies at "a".
  const values = { space_id: user.spaceId, type: "folder", name, path, ...data };
  return { table: "drive_items", op: "PUT", id, data: values };
}

function patch(item: string, data: SqlRow): SyncUploadOp {
  return { table: "drive_items", op: "PATCH", id: ids.get(item) as string, data };
}

/**
 * For steps that must succeed, in Anna's name. A test that expects errors, or another user's
 * upload, calls upload() of that user instead.
 */
async function upload(...ops: SyncUploadOp[]) {
  service.clock.advance(1);
  expect(await anna.upload(ops)).toEqual({ ok: true, errors: [] });
}

/**
 * Sends neither parent_path nor anything about the items below: the service has to work those out.
 */
const move = (item: string, path: string) =>
  upload(patch(item, { path, name: path.split("/").at(-1) ?? "" }));
const remove = (item: string) => upload(patch(item, { deleted_at: 5 }));
/**
 * The null comes last, so no extra data can leave the item in the trash. Such data can give it a
 * new path in the same change.
 */
const restore = (item: string, data: SqlRow = {}) =>
  upload(patch(item, { ...data, deleted_at: null }));

/** Where each item lies now, by its first path. Those in the trash stand in brackets. */
function places(): Record<string, string> {
  const rows = service.select("SELECT * FROM drive_items");
  // An item whose row has gone is left out altogether, which is how the tests tell deletion for
  // good from the trash.
  const found = [...ids].flatMap(([first, id]) => {
    const row = rows.find((row) => row.id === id);
    if (!row) return [];
    return [[first, row.deleted_at === null ? String(row.path) : `(${row.path})`]];
  });
  return Object.fromEntries(found);
}

test("moves and deletes what lies below a folder with it", async () => {
  const ben = await signIn(service.url, "ben");
  // Ben's "a" must come before Anna's, whose id then replaces it in the map. His "a/other's" keeps
  // its own key and shows that a move stays within one space.
  await ben.upload([item("a", {}, ben), item("a/other's", {}, ben)]);
  // "ab" begins with the same letter as "a" but does not lie below it, so it must stay when "a"
  // moves.
  await upload(item("x"), item("a"), item("a/b"), item("a/b/App C", { type: "app" }), item("ab"));
  await upload(item("a/old"));
  // In the trash before its folder moves: its path has to follow all the same, and its own date,
  // 3, has to outlast the later deletion of the folder with 9.
  await upload(patch("a/old", { deleted_at: 3 }));
  await upload(patch("a", { path: "x/y", parent_path: "x/", updated_at: 7 }));
  expect(places()).toEqual({
    x: "x",
    a: "x/y",
    "a/b": "x/y/b",
    "a/b/App C": "x/y/b/App C",
    "a/old": "(x/y/old)",
    "a/other's": "a/other's",
    ab: "ab",
  });
  const rowOf = (item: string) =>
    service.select("SELECT * FROM drive_items WHERE id = ?", [ids.get(item) as string])[0];
  // Nothing was sent for the app itself. Its parent path and sort key follow from the new place,
  // and its updated_at is the 7 of the folder's change.
  expect(rowOf("a/b/App C")).toMatchObject({
    parent_path: "x/y/b/",
    sort_key: "0_x/y/b/app c",
    updated_at: 7,
  });

  await upload(patch("a", { deleted_at: 9 }));
  expect(["a", "a/b", "a/b/App C", "a/old", "ab"].map((item) => rowOf(item)?.deleted_at)).toEqual([
    9,
    9,
    9,
    3,
    null,
  ]);
});

// Each case makes its own items and names them by first path in what it expects. Since upload()
// allows no errors, a move that can't be done as asked must still be accepted and end in a place
// that fits.
test.each<[string, () => Promise<void>, Record<string, string>]>([
  [
    "two that take one name",
    async () => {
      await upload(item("a"), item("b"), item("b/in"), item("c"));
      // "a" is taken, so b becomes "a 2" and takes "b/in" along to "a 2/in". The next one finds
      // both names taken and becomes "a 3".
      await move("b", "a");
      await move("c", "a");
    },
    { a: "a", b: "a 2", "b/in": "a 2/in", c: "a 3" },
  ],
  [
    "two folders that move into each other",
    async () => {
      await upload(item("a"), item("a/in"), item("b"));
      await move("a", "b/a");
      // By now "a" lies in b, so no folder is left at the path "a". If b went into it, each would
      // lie in the other and neither could be reached from the top.
      await move("b", "a/b");
    },
    { a: "b/a", "a/in": "b/a/in", b: "b" },
  ],
  [
    "a folder that moves into one of its own",
    async () => {
      await upload(item("a"), item("a/in"), item("b"));
      await move("b", "a/in/b");
      await move("a", "a/in/a");
    },
    { a: "a", "a/in": "a/in", b: "a/in/b" },
  ],
  [
    "what comes into a folder that was deleted",
    async () => {
      await upload(item("a"), item("b"), item("b/in"));
      await remove("a");
      // The folder "a" is in the trash, so both the new item and the moved one land at the top of
      // the drive, under their own names.
      await upload(item("a/new"));
      await move("b", "a/b");
    },
    { a: "(a)", "a/new": "new", b: "b", "b/in": "b/in" },
  ],
  [
    "a return to a folder that is in the trash, and one to a name that is taken",
    async () => {
      await upload(item("a"), item("a/in"));
      await remove("a");
      await upload(item("in"));
      // Its folder stays in the trash, so it comes back at the top, where "in" is taken by now: it
      // becomes "in 2".
      await restore("a/in");
    },
    { a: "(a)", "a/in": "in 2", in: "in" },
  ],
  [
    "items without a path",
    async () => {
      await upload(item("a"), item("b"));
      // Two items with an empty path don't compete for a name, so neither gets a number.
      await move("a", "");
      await move("b", "");
    },
    { a: "", b: "" },
  ],
])("a drive stays a tree with %s", async (_name, act, expected) => {
  await act();
  expect(places()).toEqual(expected);
});

test("folders that had one path after each other come back with their own contents", async () => {
  // Both removals below write the same date, 5, and "a/earlier" is expected back together with its
  // folder.
  await upload(item("a"), item("a/first"), item("a/earlier"));
  await remove("a/earlier");
  await remove("a");
  // From here two folders have the path "a", one in the trash and one in use. Paths alone can't
  // tell whose contents are whose.
  await upload(item("b", { path: "a" }), item("b/second", { path: "a/second" }));
  await move("b", "c");
  expect(places()).toMatchObject({ "a/first": "(a/first)", "a/earlier": "(a/earlier)" });
  // Takes the name again, so that the older folder has to come back as "a 2" with its own two
  // items, while "a/second" stays with b.
  await move("b", "a");

  await restore("a");
  const all = {
    a: "a 2",
    "a/first": "a 2/first",
    "a/earlier": "a 2/earlier",
    b: "a",
    "b/second": "a/second",
  };
  expect(places()).toEqual(all);
  // A client that has chosen the name itself sends no more either.
  await remove("a");
  await remove("b");
  await restore("b", { path: "d", name: "d" });
  expect(places()).toMatchObject({ a: "(a 2)", b: "d", "b/second": "d/second" });
});

test("what is deleted for good takes its files along, and after seven days goes by itself", async () => {
  const storage = { type: "storage" };
  await upload(item("a"), item("a/files", storage), item("b", storage), item("c", storage));
  const folderOf = async (item: string): Promise<string> => {
    const containers = (await ask(service.url, "GET /dev/drive")).body;
    const id = ids.get(item);
    return containers.find((container: { containerId: string }) => container.containerId === id)
      ?.folder;
  };
  // The folders are noted while all three storages exist, so that existing() can later look at the
  // disk itself.
  const folders = await Promise.all(["a/files", "b", "c"].map(folderOf));
  const existing = () => folders.map((folder) => existsSync(folder));
  await remove("a");
  // The second step after the trash: the rows of "a" and "a/files" go, and so does the folder with
  // the files of the storage.
  await upload({ table: "drive_items", op: "DELETE", id: ids.get("a") as string });
  expect([places(), existing()]).toEqual([{ b: "b", c: "c" }, [false, true, true]]);

  await remove("b");
  // The address names Anna's space whoever asks, so Ben's request is one for a space of somebody
  // else.
  const removal = (item: string, user = anna) =>
    ask(
      service.url,
      `DELETE /spaces/${anna.spaceId}/drive/${ids.get(item)}?permanent=true`,
      null,
      user.token,
    ).then(({ status }) => status);
  const ben = await signIn(service.url, "ben");
  // In turn: c is not in the trash, Ben asks for an item of Anna's, and "a" has gone already. None
  // of them may remove anything, as the places below confirm.
  expect([await removal("c"), await removal("b", ben), await removal("a")]).toEqual([
    409, 404, 404,
  ]);
  await upload(item("d"), item("d/in"));
  await remove("d");
  expect([await removal("d"), places()]).toEqual([200, { b: "(b)", c: "c" }]);

  const day = 86_400_000;
  // The limit lies between the two checks: 6.9 days after the deletion b is still in the trash,
  // and at 6.9 + 0.2 = 7.1 days its row and its files are gone.
  service.clock.advance(6.9 * day);
  expect(places()).toEqual({ b: "(b)", c: "c" });
  service.clock.advance(0.2 * day);
  expect([places(), existing()]).toEqual([{ c: "c" }, [false, false, true]]);
});

test("the storage of a space can't be deleted, nor lie where it would go with a folder", async () => {
  // The test has made no item here, so this is the storage that came with the space. Its id is not
  // in the map and has to be read from the database.
  const [main] = service.select("SELECT id FROM drive_items WHERE type = 'storage'");
  const change = { table: "drive_items", id: String(main?.id) };
  const { errors } = await anna.upload([
    { ...change, op: "PATCH", data: { deleted_at: 5 } },
    { ...change, op: "PATCH", data: { path: "a/Files" } },
    { ...change, op: "DELETE" },
  ]);
  expect(errors).toHaveLength(3);
});

test("a new skill gets its file once, whether its row comes before or after", async () => {
  const begin = async (skillId: string, name = "New Skill") =>
    ask(service.url, `POST /spaces/${anna.spaceId}/skills/${skillId}/init`, { name }, anna.token);
  const [first, second] = [randomUUID(), randomUUID()];
  const row = (id: string): SyncUploadOp => {
    const data = { space_id: anna.spaceId, name: "New Skill", enabled: 1, always_active: 1 };
    return { table: "skills", op: "PUT", id, data };
  };
  await upload(row(first));
  // The calls run one after another. The second skill is begun twice before it has a row, and the
  // repeated call must give the same path, not a "New Skill 3".
  const answers = [await begin(first), await begin(second), await begin(second)];
  await upload(row(second));
  const paths = ["skills/New Skill/SKILL.md", "skills/New Skill 2/SKILL.md"];
  expect(answers.map(({ body }) => body.filePath)).toEqual([...paths, paths[1]]);
  const rows = service.select("SELECT file_path, container_drive_item_id AS id FROM skills");
  const { containerId } = answers[0]?.body ?? {};
  expect(rows.map(({ file_path }) => file_path).sort()).toEqual(paths.toSorted());
  expect(rows.every(({ id }) => id === containerId)).toBe(true);

  const address = `${service.url}/spaces/${anna.spaceId}/fs/${containerId}/${paths[1]}`;
  const text = await (await fetch(`${address}?token=${anna.token}`)).text();
  expect(text).toContain('name: "New Skill 2"');
  // The slashes become dashes, so the name stays a single folder inside "skills" and can't lead
  // out of it.
  expect((await begin(randomUUID(), "../../a")).body.filePath).toBe("skills/..-..-a/SKILL.md");
});

test("a skill goes with its folder, and has the name that its file says", async () => {
  const post = (route: string, body: object) =>
    ask(service.url, `POST /spaces/${anna.spaceId}/${route}`, body, anna.token);
  const { containerId } = (await post(`skills/${randomUUID()}/init`, { name: "Digest" })).body;
  const skill = () => {
    const [row] = service.select("SELECT name, file_path, deleted_at FROM skills");
    return row?.deleted_at === null ? `${row.name} at ${row.file_path}` : null;
  };
  // The path of the skill follows its folder, but the name stays "Digest", because the file still
  // says so. Writing the file below does the reverse.
  await post("fs/rename", { containerId, oldPath: "skills/Digest", newPath: "skills/News" });
  expect(skill()).toBe("Digest at skills/News/SKILL.md");
  const content = "---\nname: Weekly news\n---\n";
  await post(`containers/${containerId}/write`, { path: "skills/News/SKILL.md", content });
  expect(skill()).toBe("Weekly news at skills/News/SKILL.md");
  await post("fs/delete", { containerId, path: "skills" });
  expect(skill()).toBeNull();
  // Takes the name "skills", so the restored folder becomes "skills 2", and the row of the skill
  // must point there.
  await post("fs/create", { containerId, path: "skills", type: "dir" });
  await post("fs/restore", { containerId, path: "skills" });
  expect(skill()).toBe("Weekly news at skills 2/News/SKILL.md");
});

test("a deleted skill takes its folder along, and an undo brings both back, to where there is room", async () => {
  const post = (route: string, body: object) =>
    ask(service.url, `POST /spaces/${anna.spaceId}/${route}`, body, anna.token);
  const id = randomUUID();
  const { containerId } = (await post(`skills/${id}/init`, { name: "Digest" })).body;
  const names = async () => {
    const address = `GET /spaces/${anna.spaceId}/fs?containerId=${containerId}&path=skills`;
    const { body } = await ask(service.url, address, null, anna.token);
    return body.entries.map(({ name }: { name: string }) => name);
  };
  const put = (deleted_at: number | null) =>
    upload({ table: "skills", op: "PATCH", id, data: { deleted_at } });
  // Kept before the spy replaces it, so that every statement but COMMIT still runs.
  const { exec } = Database.prototype;
  const executing = vi.spyOn(Database.prototype, "exec").mockImplementation(function (
    this: Database,
    sql,
  ) {
    if (sql === "COMMIT") throw Object.assign(new Error("disk I/O error"), { code: "ENOSPC" });
    exec.call(this, sql);
  });
  await expect(put(5)).rejects.toThrow();
  executing.mockRestore();
  // The commit failed, so the row is unchanged and the folder must be in its place again: disk and
  // database have to agree.
  expect(await names()).toEqual(["Digest"]);

  await put(5);
  expect(await names()).toEqual([]);
  // Occupies the old name before the undo. The skill then comes back in "Digest 2", and its
  // file_path has to say the same.
  await post("fs/create", { containerId, path: "skills/Digest", type: "dir" });
  await put(null);
  expect(await names()).toEqual(["Digest", "Digest 2"]);
  const rows = service.select("SELECT id, file_path FROM skills WHERE deleted_at IS NULL");
  expect(rows).toEqual([{ id, file_path: "skills/Digest 2/SKILL.md" }]);
});

test.each(["list", "folder"])(
  "a skill that is deleted in its %s comes back from the trash as it was",
  async (place) => {
    const post = (route: string, body: object) =>
      ask(service.url, `POST /spaces/${anna.spaceId}/${route}`, body, anna.token);
    const id = randomUUID();
    const { containerId } = (await post(`skills/${id}/init`, { name: "Rules" })).body;
    const skills = () => service.select("SELECT id, name, always_active, deleted_at FROM skills");
    const before = skills();
    expect(before).toEqual([{ id, name: "Rules", always_active: 1, deleted_at: null }]);
    const folder = { containerId, path: "skills/Rules" };
    if (place === "folder") await post("fs/delete", folder);
    else await upload({ table: "skills", op: "PATCH", id, data: { deleted_at: 5 } });
    // Without this check the test would also pass if the deletion did nothing.
    expect(skills()).not.toEqual(before);
    await post("fs/restore", folder);
    expect(skills()).toEqual(before);
  },
);

// The cases are a folded block with Windows line ends, a quoted text that runs over a blank line,
// and a ">" that is followed by text and so belongs to the description.
test.each([
  ["description: >-\r\n  Use this when\r\n  somebody asks\r\n", "Use this when somebody asks"],
  ['description: "Use this\n\n  when: asked"\n', "Use this when: asked"],
  ["  description: > 5 guests\n", "> 5 guests"],
])("a skill is told by the text in %j", async (head, description) => {
  const post = (route: string, body: object) =>
    ask(service.url, `POST /spaces/${anna.spaceId}/${route}`, body, anna.token);
  const id = randomUUID();
  const { containerId } = (await post(`skills/${id}/init`, { name: "Tea" })).body;
  const content = `---\n${head}name: Green tea\n---\nBoil`;
  await post(`containers/${containerId}/write`, { path: "skills/Tea/SKILL.md", content });
  const rows = () => service.select("SELECT name, description FROM skills");
  expect(rows()).toEqual([{ name: "Green tea", description }]);

  // As an earlier version has read it.
  service.writeRow("skills", id, { description: ">-" });
  // A rename leaves the content as it is, but must make the service read the description from the
  // file again.
  await post("fs/rename", { containerId, oldPath: "skills/Tea", newPath: "skills/Green" });
  expect(rows()).toEqual([{ name: "Green tea", description }]);
});

test("a folder with a SKILL.md that comes into the skills is one, be it that of a deleted skill", async () => {
  const post = (route: string, body: object) =>
    ask(service.url, `POST /spaces/${anna.spaceId}/${route}`, body, anna.token);
  const skillId = randomUUID();
  const { containerId } = (await post(`skills/${skillId}/init`, { name: "Digest" })).body;
  const skills = () =>
    service
      .select("SELECT id, name, file_path FROM skills WHERE deleted_at IS NULL ORDER BY file_path")
      .map(({ id, name, file_path }) => [id === skillId, `${name} at ${file_path}`]);
  // Written straight into the database, so the row counts as deleted while the folder stays on the
  // disk. A change beside SKILL.md must not bring the skill back, but the return of its folder
  // does, with the same id.
  service.writeRow("skills", skillId, { deleted_at: 5 });
  await post("fs/create", { containerId, path: "skills/Digest/notes.txt", type: "file" });
  expect(skills()).toEqual([]);
  await post("fs/delete", { containerId, path: "skills/Digest" });
  await post("fs/restore", { containerId, path: "skills/Digest" });
  expect(skills()).toEqual([[true, "Digest at skills/Digest/SKILL.md"]]);

  const content = "---\nname: Weekly news\n---\n";
  await post(`containers/${containerId}/write`, { path: "News/SKILL.md", content });
  expect(skills()).toHaveLength(1);
  // Outside "skills" the file made no skill. Moved there it becomes one with an id of its own, and
  // comes second because the rows are sorted by path.
  await post("fs/rename", { containerId, oldPath: "News", newPath: "skills/News" });
  expect(skills()[1]).toEqual([false, "Weekly news at skills/News/SKILL.md"]);
});
