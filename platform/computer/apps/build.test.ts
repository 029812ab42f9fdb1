import { execFileSync } from "node:child_process";
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { buildPage, buildProgram } from "./build.ts";

test("a program may name things as it likes, and use packages of the older kind", async () => {
  const folder = mkdtempSync(join(tmpdir(), "build-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  mkdirSync(join(folder, "sync"));
  writeFileSync(join(folder, "sync/old.cjs"), 'module.exports = require("node:path").sep;');
  const olderPackage = "./old.cjs";
  const source = `
    import { createRequire } from "node:module";
    import old from "${olderPackage}";
    const require = createRequire(import.meta.url);
    console.log(old, typeof require("node:fs").readFileSync);
  `;
  writeFileSync(join(folder, "sync/main.ts"), source);
  const build = await buildProgram(folder, "sync");
  const [file] = build.ok ? build.files : [];
  const program = join(folder, "main.mjs");
  writeFileSync(program, file?.content ?? "");
  expect(execFileSync(process.execPath, [program], { encoding: "utf8" })).toBe("/ function\n");
});

test("sounds and fonts lie beside the page that uses them, and within a program", async () => {
  const folder = mkdtempSync(join(tmpdir(), "build-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  mkdirSync(join(folder, "bell"));
  const here = ".";
  const files = {
    "own.ttf": "own",
    "ring.mp3": "ring",
    "style.css": "@font-face { font-family: own; src: url(own.ttf) }",
    "main.ts": `import "${here}/style.css"; import ring from "${here}/ring.mp3"; console.log(ring);`,
  };
  for (const [name, content] of Object.entries(files)) {
    writeFileSync(join(folder, "bell", name), content);
  }
  const endingsOf = async (build: typeof buildPage) => {
    const built = await build(folder, "bell");
    return built.ok && built.files.map(({ name }) => name.replace(/^.*\./, ""));
  };
  expect(await endingsOf(buildPage)).toEqual(["mp3", "js", "ttf", "css"]);
  expect(await endingsOf(buildProgram)).toEqual(["js", "css"]);
});
