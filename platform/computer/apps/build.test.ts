import { execFileSync } from "node:child_process";
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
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

test("a program looks for packages in the folder of its part, and nowhere near itself", async () => {
  const folder = mkdtempSync(join(tmpdir(), "build-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const source = `
    import { createRequire } from "node:module";
    import { fileURLToPath, pathToFileURL } from "node:url";
    const roads = [
      (name) => require(name),
      async (name) => (await import(name)).default,
      createRequire(import.meta.url),
      createRequire(fileURLToPath(import.meta.url)),
    ];
    const answers = [];
    for (const name of ["own", "others"]) {
      for (const road of roads) {
        answers.push(await Promise.resolve(name).then(road).catch(({ code }) => code));
      }
    }
    const { late } = await import(pathToFileURL("late.mjs").href);
    const isMain = import.meta.url === pathToFileURL(process.argv[1]).href;
    console.log(JSON.stringify([...answers, late, isMain]));`;
  const files = {
    "app/sync/main.ts": source,
    "app/sync/late.mjs": "export const late = await 1;",
    "app/sync/node_modules/own/index.js": 'module.exports = "own";',
    "temporary/node_modules/own/index.js": 'module.exports = "foreign";',
    "temporary/node_modules/others/index.js": 'module.exports = "foreign";',
  };
  for (const [name, content] of Object.entries(files)) {
    mkdirSync(dirname(join(folder, name)), { recursive: true });
    writeFileSync(join(folder, name), content);
  }
  const build = await buildProgram(join(folder, "app"), "sync");
  const program = join(folder, "temporary/main.mjs");
  writeFileSync(program, (build.ok && build.files[0]?.content) || "");
  const options = { cwd: join(folder, "app/sync"), encoding: "utf8" } as const;
  const missing = "MODULE_NOT_FOUND";
  expect(JSON.parse(execFileSync(process.execPath, [program], options))).toEqual([
    ...["own", "own", "own", "own"],
    ...[missing, missing, missing, missing],
    ...[1, true],
  ]);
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
