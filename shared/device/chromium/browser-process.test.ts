import { mkdtempSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { startBrowser } from "./browser-process.ts";

/** Answers the first call, as Chromium does once it has started. */
const answering = `require("node:fs").createReadStream("", { fd: 3 }).once("data", () =>
  require("node:fs").writeSync(4, '{"id":1,"result":{}}\\0'))`;

test("waits for the browser of a killed program to leave its folder, and for nothing else", async () => {
  const folder = mkdtempSync(join(tmpdir(), "browser-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const start = (name: string, firstEnd: number) => {
    const file = join(folder, name);
    const script = `#!/bin/sh
[ -e "${file}.tried" ] || { touch "${file}.tried"; echo "[1:1:ERROR:code.cc] No room" >&2; exit ${firstEnd}; }
exec "${process.execPath}" -e '${answering.replaceAll("'", `'"'"'`)}'
`;
    writeFileSync(file, script, { mode: 0o755 });
    return startBrowser(file, folder, [], {});
  };
  // Where it may not write there is no other either.
  await expect(start("confined", 21)).rejects.toThrow(/did not start.\nNo room$/);
  symlinkSync("machine-1", join(folder, "SingletonLock"));
  for (const code of [0, 21]) {
    const { process: started } = await start(`in-use-${code}`, code);
    started.kill();
  }
  await expect(start("broken", 1)).rejects.toThrow("did not start");
  const none = startBrowser(join(folder, "none"), folder, [], {});
  await expect(none).rejects.toThrow("did not start");
});
