/*
 * Checks the rules of the shared identity store, first on plain objects and then through a real
 * file. The store functions return new stores, so the tests pass each result on to the next call.
 * The file tests work in a temporary folder that is removed afterwards.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import { homedir, tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { authFilePath, readStore, writeStore } from "./auth-file.ts";
import {
  computerIdentities,
  computerIdFromToken,
  emptyStore,
  type LocalAuthStore,
  normalizeStore,
  removeIdentity,
  selectCliIdentity,
  selectedCliIdentity,
  upsertIdentity,
} from "./local-auth.ts";

const user = (userId: string) =>
  ({ id: `user:${userId}`, type: "user", userId, email: "a@b.c", addedAt: 1, token: "t" }) as const;

/**
 * The id and the token carry the same name, since normalising derives the id from the token again.
 */
const computer = (id: string, addedAt = 1) =>
  ({
    id: `computer:${id}`,
    type: "computer",
    label: "Desk",
    token: `mt_${id}.secret`,
    serverUrl: "https://api.test",
    addedAt,
  }) as const;

const idsOf = ({ identities }: LocalAuthStore) => identities.map(({ id }) => id);

// The id ends at the first dot, so a secret may hold more of them, but no line break.
test.each([
  ["mt_desk.se.cr.et", "desk"],
  ["desk.secret", null],
  ["mtdesk.secret", null],
  ["mt_.secret", null],
  ["mt_desk.", null],
  ["mt_desk.two\nlines", null],
  [7, null],
])("the computer of the token %j is %j", (token, id) => {
  expect(computerIdFromToken(token)).toBe(id);
});

// The malformed computer is the newer one: it must be dropped before the newest is chosen, or none
// would be left.
test.each([
  ["users come first", [computer("a"), user("u")], ["user:u", "computer:a"]],
  ["the newest computer stays", [computer("a", 2), computer("b", 1)], ["computer:a"]],
  ["of two as new, the greater id", [computer("a"), computer("b")], ["computer:b"]],
  ["a malformed one goes", [computer("a"), { ...computer("b", 2), label: 1 }], ["computer:a"]],
  ["so does what is no identity", [null, { type: "user" }, { id: "x", type: "app" }], []],
])("normalising: %s", (_, identities, ids) => {
  expect(idsOf(normalizeStore({ identities }))).toEqual(ids);
});

test("a computer is named by its token and keeps only what is known of it", () => {
  // The selection still names the old id, which no identity has once the token has renamed it, so
  // it becomes null. The spaces go because they are no list.
  const stored = { ...computer("a"), id: "computer:old", extra: 1, spaces: "none" };
  expect(normalizeStore({ selectedCliIdentityId: "computer:old", identities: [stored] })).toEqual({
    selectedCliIdentityId: null,
    identities: [computer("a")],
  });
});

test("identities are replaced, selected and removed", () => {
  let store = upsertIdentity(emptyStore(), user("a"), { selectForCli: true });
  // "old" replaces "new" despite its earlier time, because an upsert removes the other computer
  // before normalising compares any. The second "a" moves behind "b", and the computer stays last.
  for (const identity of [computer("new", 9), user("b"), computer("old"), user("a")]) {
    // An undefined id counts as absent, so it is derived from the user id or the token.
    store = upsertIdentity(store, { ...identity, id: undefined });
  }
  expect(idsOf(store)).toEqual(["user:b", "user:a", "computer:old"]);
  // Replacing the selected user keeps the selection, as its id is the same.
  expect(selectedCliIdentity(store)).toEqual(user("a"));
  expect(removeIdentity(store, "user:a").selectedCliIdentityId).toBeNull();
  expect([selectedCliIdentity(selectCliIdentity(store, "computer:old"))]).toEqual(
    computerIdentities(store),
  );
  expect(() => selectCliIdentity(store, "user:c")).toThrow("Unknown local auth identity: user:c");
  expect(() => upsertIdentity(store, { ...user(""), id: undefined })).toThrow("requires raw id");
});

test("each environment has a file of its own", () => {
  // Runs even when an expectation fails, so no later test sees these variables.
  onTestFinished(() => void vi.unstubAllEnvs());
  vi.stubEnv("TOVANE_HOME", "").stubEnv("TOVANE_ENV", "");
  expect(authFilePath()).toBe(join(homedir(), ".tovane/prod/auth.json"));
  vi.stubEnv("TOVANE_HOME", "/root").stubEnv("TOVANE_ENV", "dev");
  expect(authFilePath()).toBe("/root/dev/auth.json");
  // Arguments win over the variables, which are still set here.
  expect(authFilePath({ home: "/other", env: "local" })).toBe("/other/local/auth.json");
});

test("the file is its owner's alone, and keeps what other programs note of a user", () => {
  const folder = mkdtempSync(join(tmpdir(), "local-auth-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const path = join(folder, "auth.json");
  expect(readStore(path)).toEqual(emptyStore());
  // Valid JSON that is no record reads as an empty store. The wider mode matters below: only a new
  // file put in its place ends up with 0600.
  writeFileSync(path, "[]", { mode: 0o644 });
  expect(readStore(path)).toEqual(emptyStore());

  const store = { selectedCliIdentityId: null, identities: [{ ...user("a"), note: "cli" }] };
  writeStore(path, store);
  expect(readFileSync(path, "utf8")).toBe(`${JSON.stringify(store, null, 2)}\n`);
  expect(readStore(path)).toEqual(store);
  expect(statSync(path).mode & 0o777).toBe(0o600);
  // The temporary file was renamed, so nothing is left beside the real one.
  expect(readdirSync(folder)).toEqual(["auth.json"]);

  // Broken JSON must throw: read as empty, it would let the next write drop all identities.
  writeFileSync(path, "{");
  expect(() => readStore(path)).toThrow(SyntaxError);
});
