import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, onTestFinished, test } from "vitest";
import type { TestService } from "../contract.ts";
import { signIn, type TestUser } from "../sync/testing.ts";
import { startTestService } from "../testing.ts";

let service: TestService;
let anna: TestUser;

beforeEach(async () => {
  service = await startTestService();
  anna = await signIn(service.url, "anna");
});
afterEach(() => service.close());

const rootsOf = ({ userId, spaceId }: TestUser) =>
  service.select(
    "SELECT * FROM bookmarks WHERE user_id = ? AND space_id = ? AND root_kind <> '' ORDER BY position",
    [userId, spaceId],
  );

test("gives each member of a space root folders that no client deletes, changes or makes", async () => {
  const roots = rootsOf(anna);
  expect(roots.map(({ root_kind, kind }) => [root_kind, kind])).toEqual([
    ["bar", "folder"],
    ["other", "folder"],
    ["mobile", "folder"],
  ]);
  const id = String(roots[0]?.id);
  const { errors } = await anna.upload([
    { table: "bookmarks", op: "DELETE", id },
    { table: "bookmarks", op: "PATCH", id, data: { title: "Mine", root_kind: null } },
    { table: "bookmarks", op: "PUT", id: crypto.randomUUID(), data: { ...roots[0], id: null } },
  ]);
  expect(errors).toHaveLength(3);
  expect(rootsOf(anna)).toEqual(roots);
});

test("gives those to the members of earlier spaces when it starts", async () => {
  const folder = mkdtempSync(join(tmpdir(), "bookmarks-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const file = join(folder, "service.db");
  await service.close();
  service = await startTestService({ file });
  anna = await signIn(service.url, "anna");
  for (const { id } of rootsOf(anna)) service.writeRow("bookmarks", String(id), null);
  await service.close();
  service = await startTestService({ file });
  expect(rootsOf(anna)).toHaveLength(3);
});
