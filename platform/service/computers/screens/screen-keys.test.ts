import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { findProgram } from "#shared/device/chromium/find-program.ts";
import { runProcess } from "#shared/device/run-process.ts";
import { keyboard } from "./screen-keys.ts";

test.runIf(findProgram("xkbcomp"))(
  "a display takes the keyboard, with a key for each accent",
  async () => {
    const folder = mkdtempSync(join(tmpdir(), "keys-"));
    onTestFinished(() => rmSync(folder, { recursive: true }));
    const options = { cwd: folder, env: process.env, input: keyboard(), timeoutMs: 20_000 };
    await runProcess("xkbcomp", ["-w0", "-xkb", "-", join(folder, "compiled")], options);
    const compiled = readFileSync(join(folder, "compiled"), "utf8");
    for (const names of [
      "adiaeresis,\\s+Adiaeresis",
      "eacute,\\s+Eacute",
      "ntilde,\\s+Ntilde",
      "a,\\s+A",
    ]) {
      expect(compiled).toMatch(new RegExp(`\\[\\s+${names}\\s+\\]`));
    }
  },
);
