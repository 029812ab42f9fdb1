import fs from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { readStore } from "#shared/local-auth/auth-file.ts";
import { AccountsRegistry, loggedInUserIds } from "./accounts-registry.ts";

const account = (id: string) => ({ id, email: `${id}@example.com`, addedAt: 1 });
const space = { id: "s", identifier: "home", name: "Home", createdAt: 1, updatedAt: 1 };
const idsOf = (registry: AccountsRegistry) => registry.list().map(({ id }) => id);

function device() {
  const folder = fs.mkdtempSync(join(tmpdir(), "accounts-"));
  const logged = vi.spyOn(console, "error").mockImplementation(() => {});
  onTestFinished(() => {
    logged.mockRestore();
    fs.rmSync(folder, { recursive: true });
  });
  const authFile = join(folder, "auth.json");
  const computerSpacesFile = join(folder, "computer-spaces.json");
  const open = () => new AccountsRegistry({ authFile, computerSpacesFile });
  return { folder, authFile, computerSpacesFile, open, registry: open() };
}

test("accounts are added, signed out and removed, and never listed with their token", () => {
  const { registry, authFile, open } = device();
  registry.clearToken("nobody");
  expect(fs.existsSync(authFile)).toBe(false);

  registry.add({ ...account("anna"), spaces: [space] }, "first");
  registry.add({ ...account("ben"), spaces: [space] }, "ben's");
  registry.add(account("anna"), "second");
  registry.clearToken("ben");
  expect(open().list()).toStrictEqual([
    { ...account("anna"), isLoggedIn: true, spaces: [space] },
    { ...account("ben"), isLoggedIn: false },
  ]);
  expect([registry.getToken("anna"), registry.getToken("ben")]).toEqual(["second", null]);
  expect(loggedInUserIds(registry)).toEqual(["anna"]);
  expect(readStore(authFile).selectedCliIdentityId).toBe("user:anna");

  registry.updateSpaces("ben", null);
  registry.remove("anna");
  registry.add({ ...account("cleo"), addedAt: 0 }, "cleo's");
  expect(registry.list()).toMatchObject([{ id: "ben", spaces: [] }, { id: "cleo" }]);
  expect(registry.list()[1]?.addedAt).toBeGreaterThan(1);
  expect(readStore(authFile).selectedCliIdentityId).toBe("user:cleo");
  expect(() => registry.add(account(""), "t")).toThrow("identityId requires raw id");
  registry.remove("cleo");
  expect(idsOf(open())).toEqual(["ben"]);
});

test("a change keeps what another program has written meanwhile", () => {
  const { registry, open } = device();
  registry.add(account("anna"), "t");
  open().add(account("ben"), "t");
  registry.clearToken("anna");
  expect(idsOf(open())).toEqual(["ben", "anna"]);
});

test("a damaged file is set aside before anything is written", () => {
  const { registry, folder, authFile, open } = device();
  fs.writeFileSync(authFile, '{"identities": [{');
  expect(registry.list()).toEqual([]);
  registry.add(account("anna"), "t");

  const aside = fs.readdirSync(folder).filter((name) => name.startsWith("auth.json.damaged-"));
  const texts = aside.map((name) => fs.readFileSync(join(folder, name), "utf8"));
  expect(texts).toEqual(['{"identities": [{']);
  fs.writeFileSync(authFile, "{");
  registry.add(account("ben"), "t");
  expect(idsOf(open())).toEqual(["anna", "ben"]);
});

test("a file that cannot be read is never written over", () => {
  const { registry, authFile } = device();
  fs.symlinkSync(authFile, authFile);
  expect(() => registry.add(account("anna"), "t")).toThrow("ELOOP");
  expect(registry.list()).toEqual([]);
  expect(fs.lstatSync(authFile).isSymbolicLink()).toBe(true);
});

test("a change whose write has failed is stored by the next one", () => {
  const { folder, computerSpacesFile } = device();
  const home = join(folder, "home");
  const paths = { authFile: join(home, "auth.json"), computerSpacesFile };
  const registry = new AccountsRegistry(paths);
  // A drive that is not there: nothing to read, and no folder can be made.
  fs.symlinkSync(join(folder, "drive"), home);
  expect(() => registry.add(account("anna"), "t")).toThrow();
  expect(registry.getToken("anna")).toBe("t");

  fs.mkdirSync(join(folder, "drive"));
  registry.add(account("ben"), "t");
  expect(idsOf(new AccountsRegistry(paths))).toEqual(["anna", "ben"]);
});

test("a new window gets the only account, else the user of the window that got one last", () => {
  const { registry } = device();
  registry.attachUserToWindow("a", "ben");
  expect(registry.pickDefaultUserForNewWindow()).toBeNull();
  registry.add(account("anna"), "");
  expect(registry.pickDefaultUserForNewWindow()).toBe("anna");

  registry.add(account("ben"), "t");
  registry.attachUserToWindow("b", "ben");
  expect(registry.countLiveWindowsForUser("ben", "a")).toBe(1);
  registry.attachUserToWindow("a", "anna");
  expect(registry.pickDefaultUserForNewWindow()).toBe("ben");
  registry.detachUserFromWindow("b");
  expect(registry.pickDefaultUserForNewWindow()).toBe("anna");
});

test("the spaces of computers come back, or nothing does", () => {
  const { registry, computerSpacesFile } = device();
  expect(registry.loadComputerSpacesCache()).toEqual({});
  registry.updateComputerSpacesCache({ desk: [space] });
  expect(registry.loadComputerSpacesCache()).toEqual({ desk: [space] });
  fs.writeFileSync(computerSpacesFile, "[]");
  expect(registry.loadComputerSpacesCache()).toEqual({});
});
