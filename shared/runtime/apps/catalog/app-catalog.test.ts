/*
 * Tests the app catalogue on a fake database and a fake service. openStore keeps the callback of
 * each watched table, so a test can deliver installations at a chosen moment, and its `answer`
 * decides what the service replies. The tests follow what rows do to the entries, how installs and
 * uninstalls show before and after they are confirmed, and how launch tokens are kept. Several of
 * them hold a promise open on purpose to look at the state in between.
 */
import { observable, runInAction } from "mobx";
import { expect, onTestFinished, test, vi } from "vitest";
import { SERVICE_APP_DOMAIN } from "../../../build-settings/public-addresses.ts";
import type { SqlRow } from "../../../sync/engine.ts";
import type { OnRows } from "../../ground/db/query.ts";
import { type FakeStores, testAuth, testRuntime } from "../../testing.ts";
import { catalogOf } from "./app-catalog.ts";

const listed = (id: string, slug: string, more: SqlRow): SqlRow => ({
  id,
  slug,
  is_listed_in_store: 1,
  ...more,
});
/**
 * Each entry stands for a case: chess can be found by its publisher, mail is a connector through
 * its system source, and the list has an empty title. Their order here is not the order of their
 * slugs.
 */
const catalog = [
  listed("chess", "play-chess", { title: "A game", publisher: "Knight & Sons" }),
  listed("mail", "mail", { title: "Mail", source: '{"type":"system","key":"mail"}' }),
  listed("list", "lists", { title: "", definition: '{"launch":{"type":"component"}}' }),
];

const install = (app_id: string, app_installation_state = "installed", more: SqlRow = {}) => ({
  id: `${app_id} here`,
  app_id,
  app_installation_state,
  ...more,
});

/** The store with the catalogue above, and what delivers the installations of the open space. */
async function openStore(answer: () => Promise<Response> = async () => Response.json({})) {
  const watches = new Map<string, OnRows>();
  const fetch = vi.fn(answer);
  const runtime = testRuntime(
    {
      db: {
        watchRows(sql: string, _params: unknown, onRows: OnRows) {
          // The first table after FROM is the key, so a later watch on the same table takes the
          // place of the earlier one.
          const table = /FROM (\w+)/.exec(sql)?.[1] ?? "";
          watches.set(table, onRows);
          return () => {};
        },
      },
      session: { user: { id: "ada", email: "" } },
      space: observable({ currentSpaceId: "home" }),
    } as FakeStores,
    { auth: testAuth("token"), fetch: fetch as typeof globalThis.fetch },
  );
  const apps = catalogOf(runtime);
  onTestFinished(() => apps.close());
  // Rows are read, and a microtask passes, before the first delivery. A table that has no watch by
  // then would miss its rows without an error.
  void apps.rows;
  await Promise.resolve();
  const deliver = (table: string, rows: SqlRow[]) => runInAction(() => watches.get(table)?.(rows));
  deliver("apps", catalog);
  // Delivers the full result of the query: an installation left out of a later call is gone from
  // it.
  const installed = (...rows: SqlRow[]) => deliver("drive_items", rows);
  installed();
  return { apps, fetch, installed, runtime };
}

test("the catalogue is sorted by slug, and its list and counts leave out connectors", async () => {
  const { apps, installed } = await openStore();
  installed(install("mail"), install("list"));
  // The first title is the slug "lists", which stands in for the empty title.
  expect(apps.rows.map(({ title }) => title)).toEqual(["lists", "Mail", "A game"]);
  expect(apps.filteredRows.map(({ catalogId }) => catalogId)).toEqual(["list", "chess"]);
  // Two apps are installed, but mail is a connector and isn't counted.
  expect(apps.installedCount).toBe(1);
  // The search ignores case and the spaces around it.
  apps.setSearchQuery(" KNIGHT ");
  expect(apps.filteredRows.map(({ catalogId }) => catalogId)).toEqual(["chess"]);
});

test.each([
  ["installing", {}, false],
  ["installed", {}, true],
  ["reconnect_required", {}, true],
  ["failed", {}, false],
  ["failed", { credential_id: "key" }, true],
  ["failed", { app_installation_identity: '{"displayName":"ada"}' }, true],
])("an installation that is %s, with %j, counts: %s", async (state, more, counts) => {
  const { apps, installed } = await openStore();
  installed(install("mail", state, more));
  const entry = apps.viewByCatalogId("mail");
  // The installation is listed with its state even when it doesn't count; only then is
  // installDriveItemId null. A failed one counts if it has a credential or an identity.
  expect(entry).toMatchObject({
    installed: counts,
    installDriveItemId: counts ? "mail here" : null,
    installations: [{ id: "mail here", state }],
  });
});

test("an entry stays the same object until something in it changes", async () => {
  const { apps, installed } = await openStore();
  const before = apps.rows;
  installed(install("mail"));
  // By slug the order is list, mail, chess, so the changed entry is the middle one.
  expect(apps.rows.map((entry, at) => entry === before[at])).toEqual([true, false, true]);
});

test("an install goes on until its row comes, and one at a time", async () => {
  const { apps, fetch, installed } = await openStore();
  const installing = apps.install("chess");
  // Returns without a request of its own, as the first install is still going on; the single call
  // awaited below is that of chess.
  await apps.install("list");
  expect(fetch).toHaveBeenCalledTimes(0);
  await vi.waitFor(() => expect(fetch).toHaveBeenCalledTimes(1));
  // The row of another app must not end the wait: chess stays busy until its own row arrives.
  installed(install("mail"));
  expect(apps.viewByCatalogId("chess")).toMatchObject({ busy: true, installed: false });
  installed(install("chess"));
  await installing;
  expect(apps.viewByCatalogId("chess")).toMatchObject({ busy: false, installed: true });

  const uninstalling = apps.uninstall("chess");
  // The entry reads as not installed at once, though its row is still there and the service has
  // not answered.
  expect(apps.viewByCatalogId("chess")).toMatchObject({ busy: true, installed: false });
  await uninstalling;
  expect(apps.busyCatalogId).toBeNull();
});

test("what the service refuses is undone, and told", async () => {
  const refusal = async () => Response.json({ error: "Full" }, { status: 409 });
  const { apps, installed, runtime } = await openStore(refusal);
  const toast = vi.spyOn(runtime.toast, "error");
  await apps.install("chess");
  expect(toast).toHaveBeenCalledWith("Full");
  expect(apps.installs).toEqual([]);
  installed(install("chess"));
  // The refused uninstall is looked for in apps.error with customize open, where the refused
  // install above was told by a toast.
  runtime.customize.isOpen = true;
  await apps.uninstall("chess");
  expect(apps.error).toBe("Full");
  // The row never left, so taking back the early change makes the entry installed again.
  expect(apps.viewByCatalogId("chess")).toMatchObject({ busy: false, installed: true });
});

test("a tab shows why its own app has not opened, and no other failure", async () => {
  const refusal = async () => Response.json({ error: "Gone" }, { status: 404 });
  const { apps } = await openStore(refusal);
  expect(await apps.getLaunchIdentityToken("one")).toBeNull();
  expect([apps.launchErrorOf("one"), apps.launchErrorOf("two"), apps.error]).toEqual([
    "Gone",
    null,
    null,
  ]);
});

test("another space can install while the first one still waits", async () => {
  // The service never answers, so the install of the first space is still open when the space
  // changes.
  const { apps, runtime } = await openStore(() => new Promise(() => {}));
  void apps.install("chess");
  expect(apps.busyCatalogId).toBe("chess");
  runInAction(() => Object.assign(runtime.space, { currentSpaceId: "work" }));
  expect(apps.busyCatalogId).toBeNull();
});

test("an app's token is kept under all names of the app, asked for anew in time, and forgotten with the space", async () => {
  // Only Date is faked, so the test moves the clock by hand while timers stay real.
  vi.useFakeTimers({ toFake: ["Date"] });
  onTestFinished(() => void vi.useRealTimers());
  let answer = async () =>
    Response.json({ token: "t", expiresIn: 100, url: ` https://shop.${SERVICE_APP_DOMAIN}/ ` });
  // The wrapper looks up `answer` at each request, so that the reassignment below takes effect.
  const { apps, fetch, runtime } = await openStore(() => answer());
  const register = vi.spyOn(runtime, "registerAppIdentityToken");
  const clear = vi.spyOn(runtime, "clearAppIdentityToken");
  expect(await apps.getLaunchIdentityToken("Item")).toBe("t");
  // The token is registered under the id in lower case and under the host of the URL, with the 100
  // seconds turned into milliseconds.
  expect(register.mock.calls).toEqual([
    ["item", "t", 100_000],
    [`host:shop.${SERVICE_APP_DOMAIN}`, "t", 100_000],
  ]);
  expect(apps.resolvedLaunchFor("Item")).toBe(`https://shop.${SERVICE_APP_DOMAIN}/`);

  // After 54 of the 100 seconds the kept token still serves; one second later, at 55, a new one is
  // asked for.
  vi.setSystemTime(Date.now() + 54_000);
  await apps.getLaunchIdentityToken("Item");
  expect(fetch).toHaveBeenCalledTimes(1);
  vi.setSystemTime(Date.now() + 1000);
  let arrive = (_: Response) => {};
  answer = () => new Promise((resolve) => (arrive = resolve));
  const late = apps.getLaunchIdentityToken("Item");
  // `arrive` becomes the real resolver only when the second request is made. Called earlier it
  // would do nothing, and `late` would never settle.
  await vi.waitFor(() => expect(fetch).toHaveBeenCalledTimes(2));

  runInAction(() => Object.assign(runtime.space, { currentSpaceId: "work" }));
  expect(clear).toHaveBeenLastCalledWith();
  arrive(Response.json({ token: "late", expiresIn: 100 }));
  // An answer that arrives after the change of space is dropped: the caller gets null, and the two
  // registrations from the first token stay the only ones.
  expect(await late).toBeNull();
  expect(register).toHaveBeenCalledTimes(2);
  expect(apps.resolvedLaunchFor("Item")).toBeNull();
});
