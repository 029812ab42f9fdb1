import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { withUserEnvironment } from "./user-environment.ts";

function homeWith(text: string) {
  const HOME = mkdtempSync(join(tmpdir(), "home-"));
  onTestFinished(() => rmSync(HOME, { recursive: true }));
  const write = (text: string) => writeFileSync(join(HOME, ".bashrc"), text);
  write(text);
  return { environment: { HOME, SHELL: "/bin/bash", PATH: "/usr/bin:/bin" }, write };
}

test.each([
  ["sets it", "PATH=/nvm/bin:$PATH", "/nvm/bin:/usr/bin:/bin"],
  ["prints", "echo hello; PATH=/nvm/bin:$PATH; printf 'no end'; echo", "/nvm/bin:/usr/bin:/bin"],
  ["asks", "read -p 'Start? ' answer; PATH=/nvm/bin:$PATH", "/nvm/bin:/usr/bin:/bin"],
  ["starts another program in its place", "exec cat", "/usr/bin:/bin"],
])("commands get the PATH of the user's terminals, also when .bashrc %s", async (_, text, PATH) => {
  const { environment } = homeWith(text);
  expect(await withUserEnvironment(environment)()).toEqual({ ...environment, PATH });
});

test("what terminals set besides is there too, and news of it arrive without a wait", async () => {
  const key = "-----BEGIN\nKEY=\n-----END";
  const { environment, write } = homeWith(`export JAVA_HOME=/jdk KEY=$'${key}' DISPLAY=:9`);
  Object.assign(environment, { DISPLAY: ":0" });
  let time = 1e12;
  const read = withUserEnvironment(environment, () => time);
  expect(await read()).toEqual({ ...environment, JAVA_HOME: "/jdk", KEY: key });
  write("export JAVA_HOME=/new");
  time += 599_000;
  expect(await read()).toMatchObject({ JAVA_HOME: "/jdk" });
  // The program may learn by itself what the shell was not told.
  Object.assign(environment, { DISPLAY: ":1" });
  time += 1_000;
  expect(await read()).toMatchObject({ JAVA_HOME: "/jdk", DISPLAY: ":1" });
  await expect.poll(read).toEqual({ ...environment, JAVA_HOME: "/new" });
});
