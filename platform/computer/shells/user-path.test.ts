import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { withUserPath } from "./user-path.ts";

test.each([
  ["sets it", "PATH=/nvm/bin:$PATH", "/nvm/bin:/usr/bin:/bin"],
  ["prints", "echo hello; PATH=/nvm/bin:$PATH; printf 'no end'; echo", "/nvm/bin:/usr/bin:/bin"],
  ["asks", "read -p 'Start? ' answer; PATH=/nvm/bin:$PATH", "/nvm/bin:/usr/bin:/bin"],
  ["starts another program in its place", "exec cat", "/usr/bin:/bin"],
])("commands get the PATH of the user's terminals, also when .bashrc %s", async (_, text, PATH) => {
  const HOME = mkdtempSync(join(tmpdir(), "home-"));
  onTestFinished(() => rmSync(HOME, { recursive: true }));
  writeFileSync(join(HOME, ".bashrc"), text);
  const environment = { HOME, SHELL: "/bin/bash", PATH: "/usr/bin:/bin" };
  const read = withUserPath(environment);
  expect(await read()).toEqual({ ...environment, PATH });
  // It is asked once, while the rest may change.
  rmSync(join(HOME, ".bashrc"));
  Object.assign(environment, { DISPLAY: ":1" });
  expect(await read()).toEqual({ ...environment, PATH });
});
