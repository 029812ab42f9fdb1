import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { keptFolder } from "./disk-paths.ts";
import { FolderSearch } from "./search-folder.ts";

let folder: string;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "search-"));
});
afterEach(() => rmSync(folder, { recursive: true }));

const signal = new AbortController().signal;
const x = (length: number) => "x".repeat(length);

test.each<[string, string | Buffer, [number, string][]]>([
  [
    "any letter case",
    "one\r\nÄb äb\r\n\nan äB",
    [
      [2, "Äb äb"],
      [4, "an äB"],
    ],
  ],
  [
    "no more than the limit",
    "äb\näb\näb",
    [
      [1, "äb"],
      [2, "äb"],
    ],
  ],
  ["the middle of a long line", `${x(900)}äb${x(900)}`, [[1, `${x(249)}äb${x(249)}`]]],
  ["its end", `${x(900)}äb`, [[1, `${x(498)}äb`]]],
  ["nothing in what is no text", "\0äb", []],
  ["what older programs write", Buffer.from("1\näb", "latin1"), [[2, "äb"]]],
  ["what has two bytes a letter", Buffer.from("\uFEFFäb", "utf16le"), [[1, "äb"]]],
])("finds %s", async (_, text, lines) => {
  writeFileSync(join(folder, "a.txt"), text);
  const found = await new FolderSearch(folder, { query: "äb", signal }).find(2);
  expect(found.map(({ line, snippet }) => [line, snippet])).toEqual(lines);
});

test("looks into many files by name, but follows no link, and ends when it is told to", async () => {
  for (const name of ["b", "outside/in", keptFolder])
    mkdirSync(join(folder, name), { recursive: true });
  const names = Array.from({ length: 70 }, (_, index) => `b/${index + 10}`);
  for (const name of [...names, "a", "outside/c", "outside/in/d", `${keptFolder}/e`]) {
    writeFileSync(join(folder, name), "word");
  }
  symlinkSync("../outside", join(folder, "b/link"));
  symlinkSync("../outside/c", join(folder, "b/0"));
  const search = async (place: string, until = signal) => {
    const search = new FolderSearch(join(folder, place), { query: "word", signal: until });
    return (await search.find(100)).map(({ path }) => path);
  };
  expect(await search("b")).toEqual(names.map((name) => name.slice(2)));
  expect(await search("")).toEqual(["a", ...names, "outside/c", "outside/in/d"]);
  expect(await search("", AbortSignal.abort())).toEqual([]);
});

test("comes last to what a project ignores, and passes over what is no text by its name", async () => {
  const names = [
    "a.log",
    "build/b",
    "build/in/c",
    "logs/d",
    "node_modules/e",
    "photo.jpg",
    `src/${"a".repeat(200)}`,
  ];
  for (const name of names) {
    mkdirSync(dirname(join(folder, name)), { recursive: true });
    writeFileSync(join(folder, name), "word");
  }
  writeFileSync(join(folder, ".gitignore"), `*.log\n**/logs/**\n${"*a".repeat(20)}b\n`);
  const find = async (limit: number) => {
    const search = new FolderSearch(folder, { query: "word", signal });
    return [(await search.find(limit)).map(({ path }) => path), search.isWhole];
  };
  const own = names.at(-1);
  expect(await find(9)).toEqual([[own, "a.log", "build/b", "build/in/c", "logs/d"], true]);
  expect(await find(1)).toEqual([[own], false]);
  expect(await find(2)).toEqual([[own, "a.log"], false]);
});
