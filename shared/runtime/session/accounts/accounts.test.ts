// @vitest-environment happy-dom
import { describe, expect, onTestFinished, test, vi } from "vitest";
import type { SpaceSummary } from "../../../types/accounts.ts";
import { MemoryAccounts } from "../../platforms/bridge/memory-accounts.ts";
import { installMemoryBridge } from "../../platforms/bridge/memory-bridge.ts";
import { memoryStorage } from "../../testing.ts";
import type { AccountsStore } from "./accounts-store.ts";
import { DesktopAccounts } from "./desktop-accounts.ts";
import { WebAccounts } from "./web-accounts.ts";

const anna = { id: "anna", email: "anna@test.example" };

/**
 * The name can differ from the id, so that two entries with one id can be told apart.
 */
function space(id: string, name = id): SpaceSummary {
  return { id, identifier: id, name, createdAt: 1, updatedAt: 1 };
}

/**
 * Closing at the end of the test ends the store's listening, so that it does not react to the
 * changes of later tests.
 */
async function started<Store extends AccountsStore>(store: Store): Promise<Store> {
  await store.init();
  onTestFinished(() => store.close());
  return store;
}

/** Each gives a way to open windows on one device. */
const devices = {
  browser() {
    // Made once per device and shared by every window opened from it; only the store is new each
    // time. What a later window knows has therefore gone through the storage.
    const storage = memoryStorage();
    return () => started(new WebAccounts(storage, "local", async () => {}));
  },
  desktop() {
    installMemoryBridge({ accounts: new MemoryAccounts() });
    return () => started(new DesktopAccounts());
  },
};

describe.each(["browser", "desktop"] as const)("on the %s", (device) => {
  test("an account outlasts its token, and its spaces a new sign-in, but no log-out", async () => {
    const openWindow = devices[device]();
    const accounts = await openWindow();
    await accounts.save(anna, "first");
    // A first sign-in brings no spaces, and the property must be missing rather than hold an empty
    // list.
    expect(accounts.findById("anna")).not.toHaveProperty("spaces");

    // The third entry repeats the id "a" under another name. The first one wins, which leaves "a"
    // and "b".
    await accounts.updateSpaces("anna", [space("a"), space("b"), space("a", "again")]);
    // The second sign-in passes no spaces, so the ones seen below can only be those kept from
    // before.
    await accounts.save(anna, "second");
    const later = await openWindow();
    expect(later.accounts).toMatchObject([
      { ...anna, isLoggedIn: true, spaces: [space("a"), space("b")] },
    ]);
    expect(await later.readToken("anna")).toBe("second");

    await later.clearToken("anna");
    // Read through a fresh window, to check what was stored and not what the old store remembers.
    const [account] = (await openWindow()).accounts;
    expect([account?.id, account?.isLoggedIn, account?.spaces]).toEqual(["anna", false, undefined]);
    expect(await later.readToken("anna")).toBeNull();
  });

  test("an address with a new id replaces its old account", async () => {
    const accounts = await devices[device]()();
    await accounts.save(anna, "old");
    await accounts.save({ ...anna, id: "anna-2" }, "new");
    expect(accounts.accounts.map(({ id }) => id)).toEqual(["anna-2"]);
    expect(await accounts.readToken("anna")).toBeNull();
  });

  test("the spaces of a computer are there at once, and in the next window", async () => {
    const openWindow = devices[device]();
    const accounts = await openWindow();
    // Left pending on purpose: the store fills its own cache before it waits for the registry, so
    // the spaces can be read on the next line.
    const written = accounts.updateComputerSpaces("c1", [space("a")]);
    expect(accounts.getComputerSpaces("c1")).toEqual([space("a")]);
    await written;
    expect((await openWindow()).getComputerSpaces("c1")).toEqual([space("a")]);
  });
});

test("a browser keeps tokens apart from the list, and forgets a removed account's window", async () => {
  // A list that cannot be parsed counts as empty and does not stop the start. The map stays at
  // hand so that the raw entries can be checked.
  const entries = new Map([["tovane_local_web_accounts", "{broken"]]);
  const accounts = await started(new WebAccounts(memoryStorage(entries), "local", async () => {}));
  expect(accounts.accounts).toEqual([]);

  await accounts.save(anna, "secret");
  await accounts.attachUserToWindow("anna");
  expect(entries.get("tovane_local_web_token_anna")).toBe("secret");
  expect(entries.get("tovane_local_web_accounts")).not.toContain("secret");
  expect(await accounts.getUserForWindow()).toBe("anna");

  await accounts.removeAndWipe("anna");
  // Token and attachment are gone, and only the empty list is left.
  expect([...entries]).toEqual([["tovane_local_web_accounts", "[]"]]);
  // Attaching does not ask whether the account exists; reading does, and answers null for one that
  // is not listed.
  await accounts.attachUserToWindow("anna");
  expect(await accounts.getUserForWindow()).toBeNull();
});

test.each(["accounts", "token_anna"])(
  "a sign-in says so when the browser keeps no %s",
  async (key) => {
    const entries = new Map<string, string>();
    const storage = memoryStorage(entries);
    const { set } = storage;
    // Drops the writes to one key without an error, so the loss can only be noticed by reading
    // back.
    storage.set = (name, value) => void (name.endsWith(key) || set(name, value));
    const accounts = await started(new WebAccounts(storage, "local", async () => {}));
    await expect(accounts.save(anna, "secret")).rejects.toThrow("Your browser keeps nothing");
    // When the list is what gets lost, the token has already been written. The failed sign-in must
    // take it back out.
    expect([...entries.values()].join()).not.toContain("secret");
  },
);

test("the desktop follows other windows, and keeps its list without the bridge", async () => {
  const shell = installMemoryBridge({ accounts: new MemoryAccounts() });
  const accounts = await started(new DesktopAccounts());
  // Added through the shell and not through the store, so only the news of a change can bring it
  // into the list.
  await shell.accounts.add({ ...anna, addedAt: 1 }, "token");
  await vi.waitFor(() => expect(accounts.accounts).toHaveLength(1));

  // Without a bridge `refresh` reports false and the last list stays, while a call that needs an
  // answer, such as `readToken`, rejects.
  window.tovane = undefined;
  expect(await accounts.refresh()).toBe(false);
  expect(accounts.accounts).toHaveLength(1);
  await expect(accounts.readToken("anna")).rejects.toThrow("Desktop accounts bridge unavailable");
});
