import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { createTestClock } from "../clock.ts";
import { Database } from "../database.ts";
import { createParts, type ServiceParts } from "../parts.ts";
import { readSettings } from "../settings.ts";
import type { FilePlace } from "./file-place.ts";

let parts: ServiceParts;

beforeEach(() => {
  parts = createParts({
    clock: createTestClock("manual"),
    database: new Database(":memory:"),
    dataFolder: mkdtempSync(join(tmpdir(), "space-files-")),
    settings: readSettings({}, 0),
    print: () => {},
  });
  parts.spaces.create("anna", "Space", "", "space");
});
afterEach(() => {
  parts.database.close();
  rmSync(parts.dataFolder, { recursive: true });
});

const at = (path: string): FilePlace => {
  return { spaceId: "space", containerId: "main", computerId: null, path };
};
const textAt = (path: string) => parts.files.read(at(path))?.toString();

test("folders are made, moved and deleted with all below them, and nothing is replaced", async () => {
  const { files } = parts;
  files.makeFolder(at("a/b"));
  files.write(at("a/b/c.txt"), Buffer.from("c"));
  files.write(at("d.txt"), Buffer.from("d"));
  files.move(at("a"), at("x/y"));
  expect(textAt("x/y/b/c.txt")).toBe("c");

  const refused: [() => void, string][] = [
    [() => files.makeFolder(at("d.txt")), "An item with that name already exists"],
    [() => files.makeFolder(at("d.txt/e")), 'There is no place for "d.txt/e".'],
    [() => files.move(at("d.txt"), at("x")), "An item with that name already exists"],
    [() => files.move(at("x"), at("x/y/z")), "A folder can't lie in itself."],
    [() => files.move(at("a"), at("z")), 'There is no "a".'],
    [() => files.delete(at("a")), 'There is no "a".'],
    [() => files.write(at("x/y"), Buffer.from("")), '"x/y" is a folder.'],
  ];
  for (const [change, text] of refused) expect(change).toThrow(text);

  files.delete(at("x/y/b"));
  const { entries } = await files.list("space", "main", "x/y");
  expect([entries, textAt("d.txt")]).toEqual([[], "d"]);
  parts.folderWatches.close();
});
