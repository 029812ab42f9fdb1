import { readFileSync } from "node:fs";
import semver from "semver";
import { expect, test } from "vitest";

interface LockFile {
  packages: Record<string, { engines?: { node?: string } }>;
}

// The SQLite of pages asks for a newer one, though it runs in browsers alone. So package-lock.json leaves that out,
// also after its next update.
test("installs on the oldest Node.js that the program names, without a warning", () => {
  const { packages } = JSON.parse(readFileSync("package-lock.json", "utf8")) as LockFile;
  const oldest = semver.minVersion(packages[""]?.engines?.node ?? "");
  const others = Object.entries(packages).filter(([, { engines }]) => {
    return !semver.satisfies(oldest ?? "", engines?.node ?? "*");
  });
  expect(others.map(([name]) => name)).toEqual([]);
});
