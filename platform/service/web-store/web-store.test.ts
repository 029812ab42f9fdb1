/*
 * Writes packages into the data folder of a store and checks which ones it offers and when it
 * reads them again. All of them are signed with one key and so share one id, which lets the test
 * follow a package through its change.
 */
import { generateKeyPairSync } from "node:crypto";
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { extensionIdOf, packExtension } from "./pack-extension.ts";
import { WebStore } from "./web-store.ts";

test("a package is read once until it changes, and one that can't be read is left out", async () => {
  const data = mkdtempSync(join(tmpdir(), "web-store-"));
  onTestFinished(() => rmSync(data, { recursive: true }));
  mkdirSync(join(data, "web-store"));
  const { privateKey } = generateKeyPairSync("rsa", { modulusLength: 2048 });
  const put = (name: string, manifest: string) => {
    const file = packExtension({ "manifest.json": Buffer.from(manifest) }, privateKey);
    writeFileSync(join(data, "web-store", `${name}.crx`), file);
  };
  const store = new WebStore(data);
  // The store's own extensions come first in the list; their number lets the test cut them off
  // below.
  const ours = (await store.list()).length;
  // Well signed, but a comment is no JSON, so the manifest can't be read.
  put("noted", '{ "name": "Noted", "version": "1" // The first\n }');
  // Ends before the place where the header's length should be.
  writeFileSync(join(data, "web-store/cut.crx"), "Cr24");
  put("whole", '{ "name": "Whole", "version": "1" }');

  const id = extensionIdOf(privateKey);
  const found = await store.find(id);
  expect((await store.list()).slice(ours)).toEqual([found]);
  // The very same object: a second reading would make an equal one, but not this one.
  expect(await store.find(id)).toBe(found);
  // The file's time and size tell the store of the change.
  put("whole", '{ "name": "Whole", "version": "2.0" }');
  expect(await store.find(id)).toMatchObject({ name: "Whole", version: "2.0" });
});
