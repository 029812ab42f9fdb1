/*
 * Tests with a real folder that `readExtension` fills in `__MSG_a__` in names and descriptions but
 * leaves it as written in permissions and site patterns.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { readExtension } from "./manifest.ts";

test("translations change what people read of an extension, and nothing that it may do", async () => {
  const folder = mkdtempSync(join(tmpdir(), "manifest-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  // Spread into both the manifest and the expected result, so these have to come back unchanged.
  const rights = {
    permissions: ["__MSG_a__"],
    host_permissions: ["https://__MSG_a__/*"],
    content_scripts: [{ matches: ["https://__MSG_a__/*"], js: ["a.js"] }],
  };
  const manifest = {
    manifest_version: 3,
    default_locale: "en",
    name: "__MSG_a__",
    action: { default_title: "To __MSG_a__" },
    commands: { go: { description: "__MSG_a__" } },
    ...rights,
  };
  mkdirSync(join(folder, "_locales/en"), { recursive: true });
  writeFileSync(join(folder, "manifest.json"), JSON.stringify(manifest));
  writeFileSync(join(folder, "_locales/en/messages.json"), `{ "a": { "message": "*" } }`);
  expect(await readExtension(folder)).toMatchObject({
    name: "*",
    manifest: {
      name: "*",
      action: { default_title: "To *" },
      commands: { go: { description: "*" } },
      ...rights,
    },
  });
});
