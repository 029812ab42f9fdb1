/*
 * Runs the shortcut requests through a served shell's transport and then looks at the real files
 * under the host's home folder. One test follows a bundle on macOS from creation to removal and
 * tries a foreign one of the same name; the other checks the refusals elsewhere.
 */
import { existsSync, mkdirSync, readFileSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { servingShell } from "../testing.ts";

function setUp(platform: string) {
  const { host, shell } = servingShell({ platform });
  const transport = host.transportOf(shell.openWindow().window.page);
  const ask = (name: string, request: object) => transport.request(`shortcuts:${name}`, request);
  return { ask, applications: join(host.app.getPath("home"), "Applications") };
}

test("an app gets a bundle that opens its link, and loses no other program by it", async () => {
  const { ask, applications } = setUp("darwin");
  const appName = " Sales/Tax: <R&D> ";
  // The slash, the colon and both angle brackets each become a hyphen, and the outer spaces go.
  // The ampersand stays in the path and is escaped only in the plist.
  const path = join(applications, "Sales-Tax- -R&D-.app");
  expect(await ask("create", { appId: 'a"b', appName })).toEqual({ success: true, path });
  const launcher = join(path, "Contents/MacOS/launcher");
  expect(readFileSync(launcher, "utf8")).toBe('#!/bin/bash\nopen "tovane-local://app/a%22b"\n');
  expect(statSync(launcher).mode & 0o777).toBe(0o755);
  const info = readFileSync(join(path, "Contents/Info.plist"), "utf8");
  expect(info).toContain("<string>Sales-Tax- -R&amp;D-</string>");
  expect(await ask("exists", { appName })).toEqual({ exists: true });
  // The bundle from the first call is still there, but its identifier has the shortcut prefix, so
  // it may be overwritten, even for another app id.
  expect(await ask("create", { appId: "c", appName })).toMatchObject({ success: true });
  expect(await ask("remove", { appName })).toEqual({ success: true });
  // Removing what is already gone succeeds as well.
  expect(await ask("remove", { appName })).toEqual({ success: true });
  expect(existsSync(path)).toBe(false);

  const foreign = join(applications, "Notes.app/Contents/Info.plist");
  mkdirSync(join(foreign, ".."), { recursive: true });
  writeFileSync(foreign, "<key>CFBundleIdentifier</key><string>example.notes</string>");
  const refusal = { success: false, error: "Another program has this name." };
  expect(await ask("create", { appId: "a", appName: "Notes" })).toEqual(refusal);
  expect(await ask("remove", { appName: "Notes" })).toEqual(refusal);
  expect(existsSync(foreign)).toBe(true);
});

test("other systems say that they have no shortcuts", async () => {
  const { ask, applications } = setUp("linux");
  const refusal = { success: false, error: "Shortcuts are macOS-only for now" };
  expect(await ask("create", { appId: "a", appName: "Notes" })).toEqual(refusal);
  expect(await ask("remove", { appName: "Notes" })).toEqual(refusal);
  expect(await ask("exists", { appName: "Notes" })).toEqual({ exists: false });
  // The refusal comes before any folder is made.
  expect(existsSync(applications)).toBe(false);
});
