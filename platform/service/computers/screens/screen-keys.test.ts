import { expect, test } from "vitest";
import { findProgram } from "#shared/device/chromium/find-program.ts";
import { runProcess } from "#shared/device/run-process.ts";
import { keyboard } from "./screen-keys.ts";

test.runIf(findProgram("xkbcomp"))(
  "a display takes the keyboard, with a key for each accent",
  async () => {
    const options = { cwd: "/", env: process.env, input: keyboard(), timeoutMs: 20_000 };
    // It writes into no socket.
    const compile = "xkbcomp -w0 -xkb - -o /dev/stdout | cat";
    const { stdout } = await runProcess("/bin/sh", ["-c", compile], options);
    for (const names of [
      "adiaeresis,\\s+Adiaeresis",
      "eacute,\\s+Eacute",
      "ntilde,\\s+Ntilde",
      "a,\\s+A",
    ]) {
      expect(stdout).toMatch(new RegExp(`\\[\\s+${names}\\s+\\]`));
    }
  },
);
