import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { existsSync, mkdtempSync, readFileSync, rmSync, statSync } from "node:fs";
import { tmpdir } from "node:os";
import { join, relative } from "node:path";
import { ensureChromium } from "../tests/helpers/chromium.ts";
import { changedFiles, testsOf } from "./changed-tests.ts";
import { countTests, type FailedTest } from "./test-report.ts";

// Runs all checks: those of the code and the build, then the journeys, and the unit tests beside both. With "quick" it
// leaves out the build, the journeys and, unless "--all" follows, the unit tests that no change concerns. A failed check
// of the code ends the run. A few tests that failed while all the others ran too run once more by themselves, and the
// last lines name those that passed then.

const isQuick = process.argv[2] === "quick";
const journeyOptions = ["--config", "tests/vitest.config.ts"];
/** With more of them, the fault hardly lies in how busy the machine was. */
const maxRepeated = 8;
const reportFolder = mkdtempSync(join(tmpdir(), "test-report-"));
const running = new Set<ChildProcess>();
let passed = 0;
let failed = 0;

/** What runs beside others prints all that it has to say at its end. */
async function run(program: string, args: string[], output: "live" | "at its end") {
  const env = {
    ...process.env,
    ...(process.stdout.isTTY ? { FORCE_COLOR: "1" } : { NO_COLOR: "1" }),
  };
  const target = output === "live" ? "inherit" : "pipe";
  const child = spawn(program, args, { env, stdio: ["ignore", target, target] });
  const printed: Buffer[] = [];
  for (const stream of [child.stdout, child.stderr]) {
    stream?.on("data", (data) => printed.push(data));
  }
  running.add(child);
  const [status] = await once(child, "close");
  running.delete(child);
  process.stdout.write(Buffer.concat(printed));
  return status === 0;
}

async function check(name: string, program: string, ...args: string[]): Promise<boolean> {
  if (await run(program, args, "at its end")) return true;
  console.error(`${name} failed`);
  failed++;
  return false;
}

/** Answers the tests that failed, and can be repeated. */
async function runTests(
  name: string,
  output: "live" | "at its end",
  ...options: string[]
): Promise<FailedTest[]> {
  const report = join(reportFolder, `${name}.json`);
  const reporters = ["--reporter=dot", "--reporter=json", `--outputFile.json=${report}`];
  const succeeded = await run("vitest", ["run", ...reporters, ...options], output);
  // A run that is ended from outside leaves no report.
  const counts = existsSync(report) ? countTests(JSON.parse(readFileSync(report, "utf8"))) : null;
  passed += counts?.passed ?? 0;
  failed += succeeded ? 0 : Math.max(1, counts?.failed.length ?? 0);
  return counts?.failed ?? [];
}

async function repeatAlone(tests: FailedTest[]) {
  if (tests.length > maxRepeated) return;
  const recovered: string[] = [];
  for (const [index, { fullName, file }] of tests.entries()) {
    const path = relative(".", file);
    const options = path.startsWith("tests") ? [...journeyOptions] : [];
    if (fullName) options.push("-t", `^${fullName.replace(/[^\w ]/g, ".")}$`);
    const before = { passed, failed };
    await runTests(`alone-${index}`, "live", path, ...options);
    const hasPassed = passed > before.passed && failed === before.failed;
    ({ passed, failed } = before);
    if (!hasPassed) continue;
    if (fullName) passed++;
    failed--;
    recovered.push(fullName ?? path);
  }
  for (const name of recovered) console.log(`Failed beside others, and passed alone: ${name}`);
}

async function checkCode(): Promise<boolean> {
  const results = await Promise.all([
    check("Format and lint", "biome", "check", "."),
    check("Import table", "node", "--import", "tsx", "scripts/check-imports.ts"),
    check("Types", "tsc"),
    isQuick || check("Build", "node", "--import", "tsx", "scripts/build.ts"),
  ]);
  return results.every(Boolean);
}

/** The runner of the tests keeps what it has made of each version of a module. So that begins anew every week. */
function clearOldModules() {
  const folder = "node_modules/.experimental-vitest-cache";
  const madeAt = statSync(folder, { throwIfNoEntry: false })?.birthtimeMs ?? Date.now();
  if (madeAt < Date.now() - 7 * 86_400_000) rmSync(folder, { recursive: true });
}

async function runAll() {
  ensureChromium();
  clearOldModules();
  const chosen = isQuick && !process.argv.includes("--all") ? testsOf(changedFiles()) : null;
  // They need no build. Beside the journeys, which last longer, they get fewer cores than there are.
  const runUnits = () =>
    isQuick
      ? runTests("units", "live", ...(chosen ?? []))
      : runTests("units", "at its end", "--maxWorkers=2");
  const units = chosen?.length === 0 ? [] : runUnits();
  if (!(await checkCode())) {
    for (const child of running) child.kill("SIGINT");
    return;
  }
  if (isQuick) {
    await units;
    return;
  }
  const failures = await Promise.all([runTests("journeys", "live", ...journeyOptions), units]);
  await repeatAlone(failures.flat());
}

await runAll().catch((error: Error) => {
  console.error(error.message);
  failed++;
});
rmSync(reportFolder, { recursive: true });
console.log(`${passed} passed, ${failed} failed`);
// What a failed check of the code has ended prints nothing more.
process.exit(failed ? 1 : 0);
