/*
 * Runs the vault against a real database file and key file in a temporary folder, since what
 * counts is what lies on the disk.
 */
import { existsSync, mkdtempSync, readFileSync, renameSync, rmSync, statSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { Database } from "../database.ts";
import { Vault } from "./vault.ts";

test("a secret is read with its key alone, and under its own id", () => {
  const folder = mkdtempSync(join(tmpdir(), "vault-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const file = join(folder, "service.db");
  const first = new Database(file);
  const payload = { username: "anna", token: "open sesame é" };
  new Vault(first, folder).write("a", payload);
  // Copies the encrypted value of "a" to "b". The id is authenticated along with the value, so the
  // copy must not decrypt.
  first.run("INSERT INTO secret_values SELECT 'b', value FROM secret_values");
  first.close();
  expect(readFileSync(file).includes("sesame")).toBe(false);
  expect(statSync(join(folder, "vault.key")).mode & 0o777).toBe(0o600);

  const next = new Database(file);
  const vault = new Vault(next, folder);
  expect([vault.read("a"), vault.read("b")]).toEqual([payload, null]);

  const key = join(folder, "vault.key");
  renameSync(key, `${key}.away`);
  // The vault looks for the key file on each call, so moving it away takes effect at once.
  expect(vault.read("a")).toBeNull();
  // A new key here would make the stored values unreadable for good.
  expect(() => vault.write("b", payload)).toThrow("vault.key");
  expect(existsSync(key)).toBe(false);
  renameSync(`${key}.away`, key);
  vault.write("b", payload);
  vault.remove("a");
  expect([vault.read("a"), vault.read("b")]).toEqual([null, payload]);
  next.close();
});
