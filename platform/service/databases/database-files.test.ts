import fs, {
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import { syncBuiltinESMExports } from "node:module";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { DatabaseFiles } from "./database-files.ts";

/** What all modules have of Node.js's own ones changes with this call alone. */
function leaveRoom(bytes: number) {
  vi.spyOn(fs, "statfsSync").mockReturnValue({ bavail: bytes, bsize: 1 } as fs.StatsFs);
  syncBuiltinESMExports();
}

test("a copy is made each day, also after a clock that was ahead, and leaves room to others", async () => {
  vi.spyOn(console, "error").mockImplementation(() => {});
  const root = mkdtempSync(join(tmpdir(), "files-"));
  onTestFinished(() => {
    vi.restoreAllMocks();
    syncBuiltinESMExports();
    rmSync(root, { recursive: true });
  });
  leaveRoom(2 ** 40);
  const folder = join(root, "shop");
  const copy = `${folder}.copy`;
  mkdirSync(folder);
  const files = new DatabaseFiles(folder);
  const copied = async (text: string) => {
    writeFileSync(join(folder, "goods"), text);
    await files.save();
    return readFileSync(join(copy, "goods"), "utf8");
  };
  const age = (days: number) => {
    const then = Date.now() / 1000 - days * 86_400;
    utimesSync(copy, then, then);
  };
  expect(await copied("tea")).toBe("tea");
  expect(await copied("coffee")).toBe("tea");
  age(-30);
  expect(await copied("coffee")).toBe("coffee");
  age(2);
  leaveRoom(2 ** 20);
  expect(await copied("cake")).toBe("coffee");
  leaveRoom(2 ** 40);
  expect(await copied("cake")).toBe("cake");
  expect(readdirSync(root)).toEqual(["shop", "shop.copy"]);
});
