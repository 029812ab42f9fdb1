/*
 * Sets up a database in which files still lie in a table, starts the service on it, and checks
 * that they can be read, searched and undone from the disk. A first service makes real messages
 * and snapshots; after it is closed, its files are deleted and the database is rewritten by hand.
 * The second start on the same database file does the move, so all of that has to be done before
 * it.
 */
import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { driveItemId } from "../conversation/rows/drive-items.ts";
import { TestThread } from "../conversation/testing.ts";
import { Database } from "../database.ts";
import { signIn } from "../sync/testing.ts";
import { ask } from "../test-requests.ts";
import { startTestService } from "../testing.ts";

const file = (path: string, content: string) => {
  return { tool: "fs", input: { action: "write", path, content } };
};

test("files of an earlier version move to the disk, and its changes are undone there", async () => {
  const folder = mkdtempSync(join(tmpdir(), "old-files-"));
  const start = () => startTestService({ file: join(folder, "service.db"), timers: "manual" });
  const first = await start();
  const anna = await signIn(first.url, "anna");
  const thread = new TestThread(first, anna);
  await thread.play(file("a.txt", "old"));
  // Both writes belong to the second reply, which is the one undone at the end.
  await thread.play(file("a.txt", "new"), file("in/b.txt", "new"));
  await first.close();
  // With the files gone from the disk, what is read later can only come from the table.
  rmSync(join(folder, "files"), { recursive: true });

  const samples = driveItemId(anna.spaceId, "Samples");
  const longName = `${"long ".repeat(80)}.txt`;
  // Container, computer, path and text. Two paths can't be kept: "a.txt/c.txt" leads through a
  // file, and the long name has 404 characters. Such a file gets a number and at most 60
  // characters of its path, as in "2 a.txt c.txt".
  const oldFiles = [
    ["main", "", "a.txt", "new"],
    ["main", "", "in/b.txt", "new"],
    ["main", "", "a.txt/c.txt", "below a file"],
    ["main", "", longName, "with a long name"],
    [samples, "", "docs/d.md", "of a folder"],
    ["any name", "", "e.txt", "of any name"],
    ["", "office", "/home/f.txt", "of a computer"],
  ];
  const database = new Database(join(folder, "service.db"));
  // The snapshots have to name the old container too, or undoing would not show that their places
  // are rewritten by the move.
  database.exec(`
    CREATE TABLE space_files (space_id, container_id, computer_id, path, content);
    UPDATE snapshots SET place = json_set(place, '$.containerId', 'main');
    DELETE FROM drive_items;`);
  for (const [container = "", computer = "", path = "", text = ""] of oldFiles) {
    const values = [anna.spaceId, container, computer, path, Buffer.from(text)];
    database.run("INSERT INTO space_files VALUES (?, ?, ?, ?, ?)", values);
  }
  const item = [samples, anna.spaceId, "Samples", "folder"];
  database.run("INSERT INTO drive_items (id, space_id, path, type) VALUES (?, ?, ?, ?)", item);
  database.close();

  // The move is done within this start. The thread then sends its requests to the new service.
  thread.service = await start();
  onTestFinished(async () => {
    await thread.service.close();
    rmSync(folder, { recursive: true });
  });
  const read = async (place: string) => {
    // Null stands for a refused request, so a missing file differs from an empty one.
    const answer = await thread.request(`GET /spaces/${anna.spaceId}/fs/${place}`);
    return answer.ok ? answer.text() : null;
  };
  const texts = ["a.txt", "in/b.txt"].map((path) => read(`main/${path}`));
  expect(await Promise.all(texts)).toEqual(["new", "new"]);
  expect(await read(`${samples}/docs/d.md`)).toBe("of a folder");
  expect(await read("any%20name/e.txt")).toBe("of any name");
  // Finds the renamed files by content, since their new paths are not known here. "new" has no "a"
  // in it, and the file of the computer is not part of this search.
  const found = JSON.parse(String(await read("search?mode=content&query=a")));
  expect(found.contentMatches.map(({ snippet }: { snippet: string }) => snippet).sort()).toEqual([
    "below a file",
    "of a folder",
    "of any name",
    "with a long name",
  ]);
  const onOffice = join(folder, "computers", "office", anna.spaceId, "home", "f.txt");
  expect(readFileSync(onOffice, "utf8")).toBe("of a computer");

  const undo = { messageId: thread.replies[1]?.id };
  const route = `POST /spaces/${anna.spaceId}/changes/undo/${thread.id}/apply`;
  expect((await ask(thread.service.url, route, undo, anna.token)).status).toBe(200);
  // The earlier text of "a.txt" is back, and "in/b.txt", which that reply had created, is gone.
  expect([await read("main/a.txt"), await read("main/in/b.txt")]).toEqual(["old", null]);
});
