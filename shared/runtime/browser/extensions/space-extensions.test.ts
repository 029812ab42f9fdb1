/*
 * Runs SpaceExtensions against a device with a real database and a faked bridge, from an
 * extension's row to the sync that the shell would get. Each test calls start, which gives it
 * fresh recorders and closes everything when the test finishes. Rows are either written directly
 * with install or come about through requestInstall and answerInstall. Faked calls are held open
 * with gates where the order of events matters, and effects that arrive later are polled with
 * until.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { until } from "#platform/sync-engine/testing.ts";
import { startConversation } from "../../../../tests/helpers/thread-device.ts";
import type { BrowserBridge } from "../../../types/browser-bridge.ts";
import type { ExtensionSync } from "../../../types/extension-bridge.ts";
import { insertSyncedRow } from "../../ground/db/synced-rows.ts";
import { BrowserExtensionsLayer } from "./browser-extensions-layer.ts";
import { SpaceExtensions } from "./space-extensions.ts";

/**
 * What the faked store describes by default. Tests spread it and override single fields, so the
 * hash "first" marks a bundle that came from this description.
 */
const offered = {
  name: "Dictionary",
  version: "3",
  iconDataUrl: null,
  permissions: ["storage"],
  hostPermissions: ["https://*/*"],
  requiresHostAcknowledgement: true,
  bundleHash: "first",
  bundleDir: "/bundles/first",
};

async function start() {
  const { openDevice } = await startConversation();
  const { runtime } = await openDevice();
  // The layer is real except for these two lookups. Own properties shadow the class's methods, so
  // each space gets the same fixed partition and profile.
  const browser = Object.assign(new BrowserExtensionsLayer(runtime), {
    profilePartitionForSpace: async () => "partition",
    getProfileIdForSpace: () => "profile",
  });
  const syncs: ExtensionSync[] = [];
  const bridge = {
    onExtensionipcClientRequest: () => () => {},
    onExtensionActionMenuAction: () => () => {},
    onExtensionLooksChanged: () => () => {},
    setRestingTabs: () => {},
    sidePanel: { list: async () => [], onChanged: () => () => {} },
    installChromeExtension: vi.fn(async ({ extensionId }: { extensionId: string }) => ({
      ...offered,
      extensionId,
    })),
    syncExtensions: vi.fn(async (sync: ExtensionSync) => {
      // Recorded when the call completes, so an implementation that waits first adds its entry
      // only after the wait.
      syncs.push(sync);
      return [];
    }),
    /** The store has each as it is asked for. */
    materializeExtensionBundle: vi.fn(async ({ extensionId, ...version }) => ({
      ...version,
      bundleDir: `/bundles/${extensionId}`,
      permissions: [] as string[],
      hostPermissions: [] as string[],
    })),
  };
  // The cast lets the fake carry only the members these tests reach. init isn't called, so install
  // requests come from the tests themselves and no idle cleanup runs.
  const extensions = new SpaceExtensions(runtime, browser, bridge as never as BrowserBridge);
  onTestFinished(() => {
    extensions.close();
    browser.close();
  });
  return {
    browser,
    bridge,
    extensions,
    runtime,
    syncs,
    /** The extensions that the shell can run. */
    lastNames: () =>
      syncs.at(-1)?.extensions.flatMap(({ name, bundleDir }) => (bundleDir ? [name] : [])),
    async install(name: string) {
      const id = crypto.randomUUID();
      // Goes straight into the table, past the prompt and the store. Version "1", hash "old" and
      // empty permissions are the baseline against which later offers count as newer or as wanting
      // more.
      await insertSyncedRow(runtime, "browser_extensions", {
        id,
        user_id: runtime.session.user?.id ?? "",
        space_id: runtime.space.currentSpaceId,
        extension_id: name,
        version: "1",
        name,
        permissions: "[]",
        host_permissions: "[]",
        enabled: 1,
        bundle_hash: "old",
      });
      return id;
    },
  };
}

/**
 * Lets a test hold a faked call midway and release it by hand. The promise's executor runs at
 * once, so open is already set when the gate is returned.
 */
function gate() {
  let open = () => {};
  const opened = new Promise<void>((resolve) => {
    open = resolve;
  });
  return { opened, open: () => open() };
}

test("pages of a space run its extensions from the first moment, as far as the user lets them", async () => {
  const { browser, bridge, extensions, install, lastNames, runtime, syncs } = await start();
  await extensions.whenRunning();
  // Without rows nothing has loaded the sync, so whenRunning returns with no call to the shell.
  expect(bridge.syncExtensions).not.toHaveBeenCalled();

  const started = gate();
  // Holds the first sync, to show that whenRunning waits for the shell to finish and not merely
  // for the call to be made.
  bridge.syncExtensions.mockImplementationOnce(async (sync) => {
    await started.opened;
    syncs.push(sync);
    return [];
  });
  const id = await install("Reader");
  await until(() => bridge.syncExtensions.mock.calls.length === 1);
  const opened = vi.fn();
  const opening = extensions.whenRunning().then(opened);
  // A timer fires after the promise callbacks already queued, so a wait that ended too early would
  // have shown by now.
  await new Promise((resolve) => setTimeout(resolve));
  expect(opened).not.toHaveBeenCalled();
  started.open();
  await opening;
  // The faked bundle call echoes the version it was asked for, hence the row's own hash "old". An
  // extension without stored preferences starts with access on click and no sites.
  expect(syncs[0]).toEqual({
    profileId: "profile",
    partition: "partition",
    extensions: [
      {
        browserExtensionId: id,
        chromeExtensionId: "Reader",
        name: "Reader",
        bundleDir: "/bundles/Reader",
        bundleHash: "old",
        installedAt: expect.any(Number),
        siteAccess: { mode: "on-click", sites: [] },
        shortcuts: {},
      },
    ],
  });
  await browser.setExtensionSiteAccessMode(id, "this-site", "https://a.test/page");
  const access = { mode: "this-site", sites: ["https://a.test"] };
  await until(() => syncs.at(-1)?.extensions[0]?.siteAccess.mode === "this-site");
  expect(syncs.at(-1)?.extensions).toMatchObject([{ siteAccess: access }]);

  await runtime.db.update("browser_extensions", { enabled: 0 }, "id = ?", [id]);
  await until(() => lastNames()?.length === 0);
  // The new site access and the switching off each led to another sync, yet the bundle was asked
  // for just once.
  expect(bridge.materializeExtensionBundle).toHaveBeenCalledTimes(1);
});

test("an extension that can't be had keeps no other from running, and a newer one reaches all devices", async () => {
  const warn = vi.spyOn(console, "warn").mockImplementation(() => {});
  onTestFinished(() => warn.mockRestore());
  const { bridge, extensions, install, lastNames, runtime, syncs } = await start();
  const sent = gate();
  bridge.materializeExtensionBundle.mockImplementation(async ({ extensionId, ...version }) => {
    if (extensionId === "Gone") throw new Error("404");
    if (extensionId === "Slow") await sent.opened;
    const isNew = extensionId === "New";
    // New gets version "2" whatever its row asks for, while the others get back the version they
    // named. It wants no further permissions, so it needs no consent.
    const has = isNew ? { version: "2", bundleHash: "new" } : version;
    const wants = { permissions: [], hostPermissions: [] };
    return { ...has, ...wants, bundleDir: `/bundles/${extensionId}` };
  });
  for (const name of ["Gone", "New", "Slow", "Other"]) await install(name);
  await extensions.whenRunning();
  // whenRunning has returned although Slow is still held and Gone has failed. Entries follow the
  // names, not the order of installing: Gone, New, Other, Slow, which puts Slow at index 3.
  expect(lastNames()).toEqual(["New", "Other"]);
  // Else what the last start has left of it would go.
  expect(syncs.at(-1)?.extensions[3]).toMatchObject({ name: "Slow", bundleDir: null });
  // Once its bundle arrives, Slow must reach the shell through a further sync, without another
  // call to whenRunning.
  sent.open();
  await until(() => lastNames()?.includes("Slow") === true);
  expect(syncs.at(-1)?.extensions[1]).toMatchObject({ name: "New", bundleHash: "new" });
  const rows = "SELECT version, bundle_hash FROM browser_extensions WHERE name = 'New'";
  // The row is updated apart from the sync, so it is polled before the exact comparison.
  await until(async () => (await runtime.db.getAll(rows))[0]?.version === "2");
  expect(await runtime.db.getAll(rows)).toEqual([{ version: "2", bundle_hash: "new" }]);
});

test("a newer version that wants more runs only once the user has agreed, as does one that can be had again", async () => {
  const warn = vi.spyOn(console, "warn").mockImplementation(() => {});
  onTestFinished(() => warn.mockRestore());
  const { bridge, extensions, install, lastNames, runtime } = await start();
  const newer = { version: "2", bundleHash: "new", permissions: ["cookies"], hostPermissions: [] };
  const same = { version: "1", bundleHash: "old", permissions: [], hostPermissions: [] };
  // Only Greedy can be had at first, and its offer asks for "cookies" where its row has no
  // permissions. Gone has no entry, so the fake throws for it.
  const offers: Record<string, typeof newer> = { Greedy: newer };
  const take = async ({ extensionId }: { extensionId: string }) => {
    const offer = offers[extensionId];
    if (!offer) throw new Error("The store does not answer");
    return { ...offered, ...offer, extensionId, bundleDir: `/bundles/${extensionId}` };
  };
  bridge.materializeExtensionBundle.mockImplementation(take);
  bridge.installChromeExtension.mockImplementation(take);
  for (const name of ["Greedy", "Gone"]) await install(name);
  await extensions.whenRunning();
  expect(lastNames()).toEqual([]);
  const rows = () => runtime.db.getAll("SELECT version, permissions FROM browser_extensions");
  // Fetching the newer Greedy must leave its row at version "1" until the user agrees.
  expect(await rows()).toMatchObject([{ version: "1" }, { version: "1" }]);

  // The same version and hash as the row, so agreeing may change nothing in the table. Only the
  // sync that answerInstall asks for after "confirm" can then bring Gone to the shell.
  offers.Gone = same;
  const agreeTo = async (extensionId: string) => {
    await extensions.requestInstall({ tabId: "tab", extensionId, name: "" });
    await extensions.answerInstall("confirm");
  };
  await agreeTo("Gone");
  expect(lastNames()).toEqual(["Gone"]);
  const askedFor = bridge.materializeExtensionBundle.mock.calls.map(([one]) => one.extensionId);
  // Greedy was fetched in the first round and still waits for consent, so the second round must
  // not fetch it again.
  expect(askedFor.filter((id) => id === "Greedy")).toHaveLength(1);
  await agreeTo("Greedy");
  await until(() => lastNames()?.length === 2);
  expect(await rows()).toContainEqual({ version: "2", permissions: '["cookies"]' });
});

test("an extension is installed as it was described, once, and let into the sites that it named", async () => {
  const { browser, bridge, extensions, runtime } = await start();
  const rows = () => runtime.db.getAll("SELECT * FROM browser_extensions");
  const request = { tabId: "tab", extensionId: "dictionary", name: "" };
  bridge.installChromeExtension.mockRejectedValueOnce(new Error("The store does not answer"));
  await extensions.requestInstall(request);
  expect(browser.extensionInstallState).toMatchObject({
    name: "dictionary",
    errorText: "The store does not answer",
  });

  // After a failed description, confirming asks the store again and shows what it says. The user
  // hasn't seen those permissions yet, so no row is written.
  await extensions.answerInstall("confirm");
  const shown = { name: "Dictionary", permissions: ["storage"], hostPermissions: ["https://*/*"] };
  expect(browser.extensionInstallState).toMatchObject({ ...shown, errorText: null });
  expect(await rows()).toEqual([]);

  const refusal = "Blocker can't run here.";
  bridge.installChromeExtension.mockResolvedValueOnce({ ...offered, ...request, refusal } as never);
  await extensions.requestInstall(request);
  await extensions.answerInstall("confirm");
  // Confirming a refused extension leaves the refusal on show and installs nothing.
  expect(browser.extensionInstallState).toMatchObject({ errorText: refusal, isRefused: true });
  expect(await rows()).toEqual([]);
  await extensions.requestInstall(request);

  // The store has another one by now.
  const second = { ...offered, ...request, bundleHash: "second", permissions: ["proxy"] };
  // From here the store offers other content than the prompt describes. Confirming must install
  // what was shown, so the row below has the hash "first" and not "second".
  bridge.installChromeExtension.mockResolvedValue(second);
  await extensions.answerInstall("confirm");
  expect(browser.extensionInstallState).toBeNull();
  const [row, ...others] = await rows();
  expect(others).toEqual([]);
  expect(row).toMatchObject({ extension_id: "dictionary", bundle_hash: "first", enabled: 1 });
  const id = String(row?.id);
  // Agreeing to the host permissions of a first install lets the extension into all sites.
  await until(() => browser.extensionPreferences.siteAccessModeFor(id) === "all-sites");

  await browser.setExtensionSiteAccessMode(id, "on-click");
  await extensions.requestInstall(request);
  // The second bundle asks for "proxy", and the prompt says so in its error text. Unlike a
  // refusal, this doesn't keep "confirm" from installing.
  expect(browser.extensionInstallState?.errorText).toContain("VPN");
  await extensions.answerInstall("confirm");
  // The row keeps its id and takes the new hash, and the user's choice of "on-click" outlasts the
  // update.
  expect(await rows()).toMatchObject([{ id, bundle_hash: "second" }]);
  await until(() => browser.extensionPreferences.siteAccessModeFor(id) === "on-click");

  const late = gate();
  bridge.installChromeExtension.mockImplementationOnce(async () => {
    await late.opened;
    return { ...offered, extensionId: "dictionary" };
  });
  const asking = extensions.requestInstall(request);
  // The cancel comes while the store's answer is held. Awaiting the request afterwards makes sure
  // that the late answer has been handled and has not brought the prompt back.
  await extensions.answerInstall("cancel");
  late.open();
  await asking;
  expect(browser.extensionInstallState).toBeNull();
});
