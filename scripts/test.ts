import { spawnSync } from "node:child_process";
import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { ensureChromium } from "../tests/helpers/chromium.ts";

// Runs all checks, the quick ones first; the first that fails ends the run.

const reportFolder = mkdtempSync(join(tmpdir(), "test-report-"));
let passed = 0;
let failed = 0;

function run(program: string, args: string[]): boolean {
  const env = process.stdout.isTTY ? process.env : { ...process.env, NO_COLOR: "1" };
  return spawnSync(program, args, { stdio: "inherit", env }).status === 0;
}

function check(name: string, program: string, ...args: string[]): boolean {
  if (run(program, args)) return true;
  console.error(`${name} failed`);
  failed++;
  return false;
}

function runTests(config: string): boolean {
  const report = join(reportFolder, "report.json");
  const reporters = ["--reporter=dot", "--reporter=json", `--outputFile.json=${report}`];
  const succeeded = run("vitest", ["run", "--config", config, ...reporters]);
  const counts = JSON.parse(readFileSync(report, "utf8"));
  rmSync(report);
  passed += counts.numPassedTests;
  // A file that does not even load has no failed test of its own.
  failed += succeeded ? 0 : Math.max(1, counts.numFailedTests);
  return succeeded;
}

const steps = [
  () => check("Format and lint", "biome", "check", "."),
  () => check("Import table", "node", "--import", "tsx", "scripts/check-imports.ts"),
  () => check("Types", "tsc"),
  () => runTests("vitest.config.ts"),
  () => check("Build", "node", "--import", "tsx", "scripts/build.ts"),
  () => runTests("tests/vitest.config.ts"),
];

try {
  ensureChromium();
  steps.every((step) => step());
} catch (error) {
  console.error((error as Error).message);
  failed++;
}
rmSync(reportFolder, { recursive: true });
console.log(`${passed} passed, ${failed} failed`);
process.exitCode = failed ? 1 : 0;
