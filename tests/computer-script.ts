import { rmSync } from "node:fs";
import { bundleComputer } from "#platform/computer/bundle.ts";

let built: Promise<string> | undefined;

/** The program of a computer as one file, for a service in a unit test. */
export function computerScript(): Promise<string> {
  built ??= build();
  return built;
}

async function build(): Promise<string> {
  // From here it finds its packages.
  const file = `${import.meta.dirname}/../node_modules/.cache/computer-${process.pid}.mjs`;
  process.once("exit", () => rmSync(file, { force: true }));
  await bundleComputer(file);
  return file;
}
