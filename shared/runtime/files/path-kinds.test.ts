import { expect, test } from "vitest";
import { fileKindFromPath } from "./path-kinds.ts";
import { fileBreadcrumbs } from "./places/file-paths.ts";

test.each([
  ["Dockerfile", "text"],
  ["notes", "text"],
  ["Dockerfile.dev", "text"],
  ["app.log.1", "text"],
  ["build/.env.local", "text"],
  ["icon.SVG", "text"],
  ["photo.JPG", "image"],
  ["photo.HEIC", "binary"],
  ["archive.tar.gz", "binary"],
  ["song.opus", "audio"],
])("%s is read as %s", (path, kind) => {
  expect(fileKindFromPath(path)).toBe(kind);
});

test("each part of a path leads to its folder, and the file to the one that it lies in", () => {
  const crumbs = fileBreadcrumbs({ filePath: "/src/./app/ma\\in.go", containerName: "Site" });
  expect(crumbs.map(({ label, revealPath }) => [label, revealPath])).toEqual([
    ["Site", ""],
    ["src", "src"],
    ["app", "src/app"],
    ["ma\\in.go", "src/app"],
  ]);
});
