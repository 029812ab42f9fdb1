import { expect, test } from "vitest";
import { fileBreadcrumbs } from "./file-paths.ts";

test("each part of a path leads to its folder, and the file to the one that it lies in", () => {
  const crumbs = fileBreadcrumbs({ filePath: "/src/./app/ma\\in.go", containerName: "Site" });
  expect(crumbs.map(({ label, revealPath }) => [label, revealPath])).toEqual([
    ["Site", ""],
    ["src", "src"],
    ["app", "src/app"],
    ["ma\\in.go", "src/app"],
  ]);
});
