/*
 * Checks a sample document against a short list of paths, without touching the disk.
 */
import { expect, test } from "vitest";
import { pathFaults } from "./document-paths.ts";

const paths = ["shared", "shared/a", "shared/a/README.md", "shared/a/b", "shared/a/b/c.ts"];

test("tells which paths of a document lead nowhere", () => {
  const text = [
    "`b/`, `shared/a/b/c.ts`, `c.ts`, `shared/a/<name>/`, [more](b/c.ts#top), [web](https://a.b/c)",
    "`npm run x/y`, `/dev/inbox`, `@scope/name`, `runtime.db`, `a.b()`",
    "`shared/b/`, [none](c/)",
    "`d.ts` and `b/d.ts`, `shared/d/<name>/`",
  ].join("\n");
  // Within a line links come before words, hence `c/` ahead of `shared/b/`.
  expect(pathFaults("shared/a/README.md", text, paths)).toEqual([
    "shared/a/README.md:3: there is no c/",
    "shared/a/README.md:3: there is no shared/b/",
    "shared/a/README.md:4: there is no d.ts",
    "shared/a/README.md:4: there is no b/d.ts",
    "shared/a/README.md:4: there is no shared/d/<name>/",
  ]);
});
