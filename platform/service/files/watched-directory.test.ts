/*
 * Runs WatchedDirectory against a real temporary folder but with a clock moved by hand, so a
 * planned look starts only when a test advances the time. Each test reads first, since a look
 * without a first listing just plans another one.
 */
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { createTestClock } from "../clock.ts";
import { type DirectoryNews, WatchedDirectory } from "./watched-directory.ts";

function watchFolder() {
  const folder = mkdtempSync(join(tmpdir(), "watched-"));
  const clock = createTestClock("manual");
  const tell = vi.fn<(news: DirectoryNews) => void>();
  const directory = new WatchedDirectory(folder, folder, clock, { isThere: () => true, tell });
  onTestFinished(() => {
    // Closing first stops the watcher and the timer before their folder disappears.
    directory.close();
    rmSync(folder, { recursive: true });
  });
  return { folder, clock, tell, directory };
}

test("who has listed a directory in the middle of a burst hears how it ended", async () => {
  const { folder, clock, tell, directory } = watchFolder();
  const [kept, passing] = [join(folder, "kept"), join(folder, "passing")];
  writeFileSync(kept, "");
  await directory.read();
  rmSync(kept);
  writeFileSync(passing, "");
  expect(await directory.read()).toEqual([{ name: "passing", type: "file" }]);
  rmSync(passing);
  writeFileSync(kept, "");
  clock.advance(300);
  await vi.waitFor(() => expect(tell).toHaveBeenCalled());
  // The folder again holds just "kept", as first told. Both names are reported because the second
  // read marked them as disputed.
  expect(tell.mock.lastCall).toMatchObject([
    { added: [{ name: "kept" }], deleted: [{ name: "passing" }] },
  ]);
});

test("a directory that never rests is looked at once a second, also when the clock is set back", async () => {
  const { folder, clock, tell, directory } = watchFolder();
  const after = vi.spyOn(clock, "after");
  await directory.read();
  writeFileSync(join(folder, "first"), "");
  directory.lookSoon();
  clock.advance(300);
  await vi.waitFor(() => expect(tell).toHaveBeenCalled());
  // The last look now lies an hour ahead, so the computed rest of 3,601,000 ms is cut to 1000.
  clock.time -= 3_600_000;
  writeFileSync(join(folder, "second"), "");
  directory.lookSoon();
  expect(after.mock.calls.map(([ms]) => ms)).toEqual([300, 1000]);
});
