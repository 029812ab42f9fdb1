/*
 * Pins down which drive rows become save places and how their connecting lines are drawn, from an
 * indented text that is turned into rows and an outline that is drawn back from the places.
 */
import { expect, test } from "vitest";
import { savePlaces } from "./save-places.ts";
import type { DriveFlatRow } from "./tree/drive-row.ts";

/** Two spaces lead one level down. "/" at the end makes a folder of a storage, "." a file. */
function rowsOf(text: string): DriveFlatRow[] {
  return text.split("\n").map((line) => {
    const [, blanks = "", name = ""] = /^( *)(.*)/.exec(line) ?? [];
    const isFsEntry = /[/.]$/.test(name);
    const type = isFsEntry ? (name.endsWith("/") ? "folder" : "file") : name;
    return {
      key: name,
      depth: blanks.length / 2,
      node: { name, fullPath: name, type, item: { containerType: "storage" } },
      flags: { isFsEntry, isFolder: type === "folder" },
    } as DriveFlatRow;
  });
}

test("lists what holds files with what leads there, and draws its lines past the files that it leaves out", () => {
  const places = savePlaces(
    rowsOf("folder\n  app\n  storage\n    a/\n      b/\n    c/\n    d.\nmount"),
  );
  const drawn = places.map(({ lineLevels, name }) => {
    return lineLevels.map((isLast) => (isLast ? "└" : "│")).join("") + name;
  });
  // b/ at depth 3 has three levels: storage is the last at its depth (└), a/ still has c/ below it
  // (│), and b/ stands alone (└). For c/ the file below it does not count as a sibling, so its own
  // level ends too.
  expect(drawn).toEqual(["folder", "│app", "└storage", "└│a/", "└│└b/", "└└c/", "mount"]);
  const namesOf = (kind: "disabled" | "holdsFiles") =>
    places.filter((place) => place[kind]).map(({ name }) => name);
  expect(namesOf("disabled")).toEqual(["app", "mount"]);
  expect(namesOf("holdsFiles")).toEqual(["storage", "a/", "b/", "c/"]);
});
