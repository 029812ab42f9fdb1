/*
 * Checks on the real disk which folders AppData makes for good ids, and that bad ids throw before
 * anything is made.
 */
import { existsSync, readdirSync } from "node:fs";
import { relative } from "node:path";
import { expect, test } from "vitest";
import { testShell } from "../testing.ts";

test("names a path in each scope, and makes its folder but no file", () => {
  const { host, shell } = testShell();
  const { global, user, space, partition } = shell.appData;
  const userData = host.app.getPath("userData");
  const folders = [
    global.extensionBundleDir({ extensionId: "abc", version: "1.2", hash: "ff00" }),
    space.browserDir({ userId: "u1", spaceId: "s1" }),
    partition.extensionRuntimeDir("persist:a b/ü", "e1"),
  ];
  // The filter drops any folder that wasn't made, so the list also proves that all three exist. In
  // the partition's name the colon, the space, the slash and the ü each become one underscore.
  expect(folders.filter(existsSync).map((path) => relative(userData, path))).toEqual([
    "global/extension-bundles/abc/1.2-ff00",
    "users/u1/spaces/s1/browser",
    "partitions/persist_a_b__/extension-runtime/e1",
  ]);
  expect(user.databaseFile({ userId: "u2" })).toBe(`${userData}/users/u2/tovane.db`);
  // Asking for the database's path makes the user's folder and leaves it empty.
  expect(readdirSync(`${userData}/users/u2`)).toEqual([]);
});

test.for(["", ".", "..", "../other", "a\\b"])("refuses the id %j and makes nothing", (id) => {
  const { host, shell } = testShell();
  const { user, space, partition } = shell.appData;
  expect(() => user.root({ userId: id })).toThrow("appData.user* called without userId");
  expect(() => space.root({ userId: "u1", spaceId: id })).toThrow("appData.space* called without");
  expect(() => partition.extensionRuntimeDir("p", id)).toThrow("requires browserExtensionId");
  // Not even the outermost folder exists, although "u1" was a good id: a space's two ids are
  // checked together, before the first folder is made.
  expect(existsSync(host.app.getPath("userData"))).toBe(false);
});
