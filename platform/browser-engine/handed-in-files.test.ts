/*
 * Builds a home folder and a second disk with links between them, then checks which paths are
 * handed in and which are refused. Linked folders right in the home pass; links further down, and
 * links that are files, do not. The tree is built while the module loads, as the test tables
 * already use its paths.
 */
import { mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { handedInFiles } from "./handed-in-files.ts";

/**
 * The temporary folder may itself lie behind a link, while the refusals name real paths.
 */
const folder = realpathSync(mkdtempSync(join(tmpdir(), "handed-in-")));
const [home, disk] = [join(folder, "home"), join(folder, "disk")];
mkdirSync(join(home, "unpacked"), { recursive: true });
mkdirSync(join(home, ".ssh"));
mkdirSync(disk);
const key = join(home, ".ssh/id_test");
for (const file of [key, join(home, "cv.pdf"), join(disk, "cv.pdf")]) writeFileSync(file, "");
symlinkSync(disk, join(home, "Documents"));
symlinkSync("../.ssh/id_test", join(home, "unpacked/form.pdf"));
symlinkSync("../.ssh", join(home, "unpacked/forms"));
// Lies right in the home, yet is refused: only folders there may be links.
symlinkSync("cv.pdf", join(home, "latest.pdf"));

beforeAll(() => {
  // On POSIX systems homedir() reads this variable.
  vi.stubEnv("HOME", home);
});

afterAll(() => {
  vi.unstubAllEnvs();
  rmSync(folder, { recursive: true });
});

test.each([
  ["cv.pdf", "/cv.pdf"],
  ["~/cv.pdf", "/cv.pdf"],
  ["~/Documents/cv.pdf", "/Documents/cv.pdf"],
  [key, "/.ssh/id_test"],
])("%s is handed in", async (path, file) => {
  // The path is kept as named, through Documents, and not replaced by its target on the disk.
  expect(await handedInFiles([path])).toEqual([home + file]);
});

test.each([
  ["unpacked/form.pdf", `is a link to ${key}`],
  ["unpacked/forms/id_test", `is a link to ${key}`],
  ["latest.pdf", `is a link to ${home}/cv.pdf`],
  ["unpacked", "is no file"],
  ["letter.pdf", "There is no file"],
])("%s is not, nor what is named beside it", async (path, reason) => {
  // cv.pdf alone would pass, so this also shows that one bad path refuses the whole call.
  await expect(handedInFiles(["cv.pdf", path])).rejects.toThrow(reason);
});
