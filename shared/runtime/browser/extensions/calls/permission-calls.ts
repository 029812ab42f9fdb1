import { t } from "@lingui/core/macro";
import { listOf, parseJson } from "../../../../json.ts";
import { joinList } from "../../../../locale/lists.ts";
import { matchPatterns } from "../../../../url/match-pattern.ts";
import type { ChromeApiContext, ChromeCalls } from "./chrome-call.ts";

/** They are for devices that a company manages, or that this program is not. */
const excludedPermissions = /^(power|vpnProvider|platformKeys|input|enterprise\..*)$/;

/** Which addresses patterns name, as far as the user can be asked about them. */
interface Sites {
  allSites: boolean;
  sites: string[];
}

/** What an extension may use is what the user has seen when it was installed, in the sites that the user allows. */
export const permissionCalls: ChromeCalls = {
  "permissions.getAll": (_, context) => {
    const { permissions, origins } = declaredBy(context);
    return {
      permissions: permissions.filter(isAllowedExtensionPermission),
      origins: grantedOriginsFor(context, origins),
    };
  },

  "permissions.contains": (wanted, context) =>
    isDeclared(wanted, context) && isOpen(sitesFromHostPatterns(textsOf(wanted.origins)), context),

  /** An install grants none of the optional origins, whose list comes from the runtime: it knows the manifest. */
  "permissions.request": async (wanted, context) => {
    if (!isDeclared(wanted, context)) return false;
    const optional = textsOf(wanted.optionalOrigins);
    const sites = sitesFromHostPatterns([...textsOf(wanted.origins), ...optional]);
    const wasOpen = isOpen(sites, context);
    if (wasOpen && optional.length === 0) return true;
    if (!(await isAllowedByUser(sites, context))) return false;
    if (wasOpen) return true;
    const { appId, browser } = context;
    if (sites.allSites) await browser.setExtensionSiteAccessMode(appId, "all-sites");
    for (const site of sites.sites) {
      await browser.setExtensionSiteAccessMode(appId, "this-site", site);
    }
    await context.whenSiteAccessHolds(() => isOpen(sites, context));
    return true;
  },

  /** Permissions themselves come and go with the extension. */
  "permissions.remove": async ({ origins }, context) => {
    const { appId, browser } = context;
    const { allSites, sites } = sitesFromHostPatterns(textsOf(origins));
    if (!allSites && sites.length === 0) return true;
    const allowed = browser.extensionPreferences.allowedSitesFor(appId);
    const left = allSites ? [] : allowed.filter((site) => !sites.includes(site));
    await browser.extensionPreferences.setAllowedSites(appId, left);
    if (left.length === 0) await browser.setExtensionSiteAccessMode(appId, "on-click");
    return true;
  },

  "action.getUserSettings": (_, { appId, browser }) => ({
    isOnToolbar: browser.extensionPreferences.isPinned(appId),
  }),
};

function isAllowedExtensionPermission(name: string): boolean {
  return !excludedPermissions.test(name);
}

function declaredBy({ browserExtensions, appId }: ChromeApiContext) {
  const row = browserExtensions.enabledRows.find(({ id }) => id === appId);
  return {
    name: String(row?.name ?? ""),
    permissions: textsOf(parseJson(row?.permissions)),
    origins: textsOf(parseJson(row?.host_permissions)),
  };
}

function isDeclared(wanted: Record<string, unknown>, context: ChromeApiContext): boolean {
  const declared = declaredBy(context);
  return (
    textsOf(wanted.permissions).every(
      (name) => isAllowedExtensionPermission(name) && declared.permissions.includes(name),
    ) && textsOf(wanted.origins).every((origin) => originCoveredBy(declared.origins, origin))
  );
}

function originCoveredBy(patterns: readonly string[], origin: string): boolean {
  const site = hostPatternSite(origin);
  if (patterns.includes("<all_urls>") || patterns.includes(origin)) return true;
  return site !== null && matchPatterns(patterns).test(`${site}/`);
}

/** Null for a pattern that names more than one site, or has words in it that the user would read as the program's. */
function hostPatternSite(pattern: string): string | null {
  const [, site = ""] = /^(https?:\/\/[^/*]+)\/\*$/.exec(pattern) ?? [];
  return URL.parse(site)?.origin === site ? site : null;
}

/** Where a pattern names several, the user can only allow all that the extension works with. */
function sitesFromHostPatterns(patterns: readonly string[]): Sites {
  const sites = patterns.map(hostPatternSite);
  if (sites.includes(null)) return { allSites: true, sites: [] };
  return { allSites: false, sites: [...new Set(sites.filter((site) => site !== null))] };
}

function grantedOriginsFor({ appId, browser }: ChromeApiContext, declared: string[]): string[] {
  const { extensionPreferences: preferences } = browser;
  const mode = preferences.siteAccessModeFor(appId);
  if (mode === "all-sites") return declared;
  return mode === "on-click" ? [] : preferences.allowedSitesFor(appId).map((site) => `${site}/*`);
}

function isOpen({ allSites, sites }: Sites, { appId, browser }: ChromeApiContext): boolean {
  const { extensionPreferences: preferences } = browser;
  if (preferences.siteAccessModeFor(appId) === "all-sites") return true;
  return !allSites && sites.every((site) => browser.isExtensionAllowedOnUrl(appId, site));
}

async function isAllowedByUser(
  { allSites, sites }: Sites,
  context: ChromeApiContext,
): Promise<boolean> {
  const { name } = declaredBy(context);
  const siteList = joinList(sites);
  const choice = await context.runtime.choose({
    title: t`Allow “${name}” on more sites?`,
    description: allSites
      ? t`It could read and change all sites that it is made for.`
      : t`It could read and change ${siteList}.`,
    confirmLabel: t`Allow`,
    // The extension chooses the moment, and the user may be pressing something else.
    holdSeconds: 1,
  });
  return choice === "confirm";
}

function textsOf(value: unknown): string[] {
  return listOf(value).filter((entry) => typeof entry === "string");
}
