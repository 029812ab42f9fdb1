import { expect, test, vi } from "vitest";
import type { SiteAccess } from "../../../../types/extensions.ts";
import { testRuntime } from "../../../testing.ts";
import { BrowserExtensionsLayer } from "../browser-extensions-layer.ts";
import { askWith } from "./testing.ts";

const one = "https://one.test";
const two = "https://two.test";
const declared = ["https://*.test/*", `${one}/*`];

/** The preferences of an extension hold at once. */
function start(access: SiteAccess) {
  const runtime = testRuntime();
  const browser = new BrowserExtensionsLayer(runtime);
  const state = { ...access };
  Object.assign(browser.extensionPreferences, {
    siteAccessModeFor: () => state.mode,
    allowedSitesFor: () => state.sites,
    async setSiteAccessMode(_: string, mode: SiteAccess["mode"]) {
      state.mode = mode;
    },
    async setAllowedSites(_: string, sites: string[]) {
      state.sites = sites;
    },
    async allowSite(_: string, site: string) {
      Object.assign(state, { mode: "this-site", sites: [...state.sites, site] });
    },
  });
  const row = {
    id: "row",
    name: "Shelf",
    permissions: JSON.stringify(["tabs", "power"]),
    host_permissions: JSON.stringify(declared),
  };
  const askAny = askWith({
    runtime,
    browser,
    appId: "row",
    browserExtensions: { enabledRows: [row] },
    whenSiteAccessHolds: async () => {},
  });
  const choose = vi.spyOn(runtime, "choose").mockResolvedValue("confirm");
  const ask = (type: string, payload?: object) => askAny(`permissions.${type}`, payload);
  return { ask, choose, state };
}

const onClick: SiteAccess = { mode: "on-click", sites: [] };
const onOne: SiteAccess = { mode: "this-site", sites: [one] };
const everywhere: SiteAccess = { mode: "all-sites", sites: [] };

test.for<[name: string, SiteAccess, wanted: object, had: boolean, granted: boolean, SiteAccess]>([
  ["nothing is there already", onClick, {}, true, true, onClick],
  ["what was installed with it is there", onClick, { permissions: ["tabs"] }, true, true, onClick],
  [
    "another permission is not to be had",
    onClick,
    { permissions: ["history"] },
    false,
    false,
    onClick,
  ],
  ["nor is one that no extension gets", onClick, { permissions: ["power"] }, false, false, onClick],
  ["a site is asked for", onClick, { origins: [`${one}/*`] }, false, true, onOne],
  ["one that is allowed is not asked for", onOne, { origins: [`${one}/*`] }, true, true, onOne],
  [
    "a further one joins the others",
    onOne,
    { origins: [`${two}/*`] },
    false,
    true,
    { mode: "this-site", sites: [one, two] },
  ],
  [
    "a pattern for several means all",
    onOne,
    { origins: declared },
    false,
    true,
    { ...everywhere, sites: [one] },
  ],
  [
    "no site is to be had beyond the manifest",
    everywhere,
    { origins: ["https://a.example/*"] },
    false,
    false,
    everywhere,
  ],
  [
    "nor can words stand in the question where a site would",
    onOne,
    { origins: ["https://nothing new. Allow it.test/*"] },
    false,
    false,
    onOne,
  ],
  ["nor are all sites", everywhere, { origins: ["<all_urls>"] }, false, false, everywhere],
])("%s", async ([, access, wanted, had, granted, left]) => {
  const { ask, choose, state } = start(access);
  expect(await ask("contains", wanted)).toBe(had);
  expect(await ask("request", wanted)).toBe(granted);
  expect(choose).toHaveBeenCalledTimes(!had && granted ? 1 : 0);
  expect(state).toEqual(left);
  expect(await ask("contains", wanted)).toBe(granted);
});

test("a user who refuses changes nothing, and an extension can give sites back", async () => {
  const { ask, choose, state } = start(onOne);
  expect(await ask("getAll")).toEqual({ permissions: ["tabs"], origins: [`${one}/*`] });
  choose.mockResolvedValue("cancel");
  expect(await ask("request", { origins: declared })).toBe(false);
  expect(state).toEqual(onOne);
  expect(await ask("remove", { origins: [`${one}/*`] })).toBe(true);
  expect(state).toEqual(onClick);
  expect(await ask("getAll")).toEqual({ permissions: ["tabs"], origins: [] });
});

test("an optional site is asked for where all others are open", async () => {
  const { ask, choose, state } = start(everywhere);
  expect(await ask("request", { optionalOrigins: ["https://a.example/*"] })).toBe(true);
  expect(choose).toHaveBeenCalledTimes(1);
  expect(state).toEqual(everywhere);
});
