import { rmSync } from "node:fs";
import { bundleComputer } from "#platform/computer/bundle.ts";
import { bundlePostgres } from "#platform/service/bundle.ts";

/** The program of a computer as one file, for a service in a unit test. */
export const computerScript = builtOnce("computer", bundleComputer);

/** The program that runs a database. */
export const postgresScript = builtOnce("postgres", bundlePostgres);

function builtOnce(name: string, bundle: (file: string) => Promise<void>): () => Promise<string> {
  let built: Promise<string> | undefined;
  const build = async () => {
    // From here it finds its packages.
    const file = `${import.meta.dirname}/../node_modules/.cache/${name}-${process.pid}.mjs`;
    process.once("exit", () => rmSync(file, { force: true }));
    await bundle(file);
    return file;
  };
  return () => {
    built ??= build();
    return built;
  };
}
