/*
 * Tests in real temporary folders that stored values outlive a quick restart, and that a removed
 * extension's folder doesn't come back.
 */
import { existsSync, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { ExtensionStorage } from "./extension-storage.ts";

test("an extension that begins anew finds what it was still saving", async () => {
  const folder = mkdtempSync(join(tmpdir(), "storage-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const open = () => new ExtensionStorage(folder, {}, () => {}).kept;
  const kept = open();
  (await kept.read()).menuItems = ["own"];
  // Not awaited yet, so the second `kept` opens during the write and has to wait for it before it
  // reads.
  const saving = kept.save();
  expect(await open().read()).toEqual({ menuItems: ["own"] });
  await saving;
});

test("what is removed with an extension stays so, though a change of it comes late", async () => {
  const folder = join(mkdtempSync(join(tmpdir(), "storage-")), "extension");
  onTestFinished(() => rmSync(join(folder, ".."), { recursive: true }));
  const storage = new ExtensionStorage(folder, {}, () => {});
  const allow = async () => {
    (await storage.kept.read()).grantedHosts = ["<all_urls>"];
    await storage.kept.save();
  };
  await allow();
  expect(existsSync(folder)).toBe(true);
  // This change runs alongside the removal and the next one comes after it. Neither may create the
  // folder again.
  await Promise.all([storage.clear(), allow()]);
  await allow();
  expect(existsSync(folder)).toBe(false);
});
