/*
 * Lets a whole account expire in a service whose database and files lie in a temporary folder.
 * Rows per table and files on disk are counted while Anna is alone. Then Ben signs in, fills his
 * space with many kinds of things and deletes his account, and the clock is moved by hand. What is
 * counted after that must equal the first count, but for two tables.
 */
import { mkdirSync, mkdtempSync, readdirSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { addAutomation } from "../automations/testing.ts";
import { TestThread } from "../conversation/testing.ts";
import { signIn } from "../sync/testing.ts";
import { ask } from "../test-requests.ts";
import { startTestService } from "../testing.ts";
import { signInAsMember } from "./testing.ts";

/** By these clients are kept in step. They name rows, and have nothing of them. */
const ofSync = /^(answered_uploads|bucket|merged_rows|row_versions|segment_words|uploaded_rows)/;

test("two weeks after an account its space and conversations are gone from the disk", async () => {
  const folder = mkdtempSync(join(tmpdir(), "left-"));
  const file = join(folder, "service.db");
  const service = await startTestService({ file, timers: "manual" });
  onTestFinished(async () => {
    await service.close();
    rmSync(folder, { recursive: true });
  });
  const { select, url } = service;
  const rowCounts = () => {
    const tables = select("SELECT name FROM sqlite_schema WHERE type = 'table'");
    const names = tables.map(({ name }) => String(name)).filter((name) => !ofSync.test(name));
    return Object.fromEntries(
      names.map((name) => [name, select(`SELECT count(*) AS n FROM ${name}`)[0]?.n]),
    );
  };
  // Only what lies at least two levels below these folders counts: `computers/office` does not,
  // `computers/office/<space>` does.
  const files = () =>
    readdirSync(folder, { recursive: true })
      .map(String)
      .filter((name) => /^(computers|files|repositories|trash)\/.+\//.test(name));

  const anna = await signIn(url, "anna");
  const before = [rowCounts(), files()];
  const ben = await signIn(url, "ben");
  // Ben talks in both spaces because rows are removed in two ways: by `space_id` for a space that
  // has ended, and by `user_id` in the tables that are not shared.
  for (const user of [ben, await signInAsMember(service, anna, "ben")]) {
    const thread = new TestThread(service, user);
    await thread.finish(thread.post("[mock:text-only,50] hello"));
  }
  const own = new TestThread(service, ben);
  await own.play(
    { tool: "fs", input: { action: "write", path: "a.txt", content: "a" } },
    { tool: "fs", input: { action: "write", path: "b.txt", content: "b" } },
  );
  service.writeRow("drive_items", "board", { space_id: ben.spaceId, type: "app", path: "Board" });
  for (const left of [`computers/office/${ben.spaceId}/work`, "repositories/apps/board.git/refs"]) {
    mkdirSync(join(folder, left), { recursive: true });
  }
  const inSpace = async (route: string, body: object) => {
    const [method, path] = route.split(" ");
    return (await ask(url, `${method} /spaces/${ben.spaceId}/${path}`, body, ben.token)).status;
  };
  await addAutomation(own, "Look");
  // Their laptop is in a drawer, and would keep the file for ever.
  select(`INSERT INTO device_trash (id, space_id, computer_id, root, path, deleted_at)
    VALUES ('old', '${ben.spaceId}', 'laptop', '/notes', 'a.txt', ${service.clock.now()}) RETURNING id`);
  // The order matters: the account goes last, as the requests before it need its token.
  const statuses = [
    await inSpace("POST secrets", { type: "string", name: "Key", payload: { value: "x" } }),
    await inSpace("POST databases", { name: "shop" }),
    await inSpace("POST fs/delete", { containerId: "main", path: "a.txt" }),
    (await ask(url, "POST /api-keys", { spaceId: ben.spaceId, name: "Key" }, ben.token)).status,
    (await ask(url, "DELETE /account", null, ben.token)).status,
  ];
  expect(statuses).toEqual([200, 200, 200, 200, 200]);

  const pass = (days: number) => {
    service.clock.time += days * 86_400_000;
    service.clock.advance(3_600_000);
  };
  // This makes 13 days and an hour, less than the 14 for which things are kept, so files of Ben
  // must still be there.
  pass(13);
  expect(files()).not.toEqual(before[1]);
  pass(2);
  const [rows, left] = before as [Record<string, number>, string[]];
  // The removal works in small batches and yields between them, hence the polling. The row of
  // Ben's space stays to tell clients of its end, and `device_trash` is passed over when a space
  // is emptied.
  await expect
    .poll(() => [rowCounts(), files()])
    .toEqual([{ ...rows, device_trash: 1, spaces: 2 }, left]);
});
