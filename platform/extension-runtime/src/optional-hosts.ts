import { matchPatterns } from "../../../shared/url/match-pattern.ts";
import type { RunningExtension } from "./running-extension.ts";

interface Permissions {
  permissions?: string[];
  origins?: string[];
}

/** Answers it by what the user lets an extension do with the sites in its manifest. */
type Ask = (wanted: Permissions & { optionalOrigins?: string[] }) => Promise<unknown>;

/**
 * `chrome.permissions`, where it names sites that the manifest lists as optional. Of them only those count that the user has
 * agreed to, however far the extension may go elsewhere.
 */
export async function callPermissions(
  extension: RunningExtension,
  method: string,
  { origins = [], ...others }: Permissions,
  ask: Ask,
): Promise<unknown> {
  const { sites } = extension;
  const { host_permissions = [], optional_host_permissions = [] } = extension.source.manifest;
  const isOptional = (origin: string) =>
    !covers(host_permissions, origin) && covers(optional_host_permissions, origin);
  const optionalOrigins = origins.filter(isOptional);
  const wanted = { ...others, origins: origins.filter((origin) => !isOptional(origin)) };
  const missing = optionalOrigins.filter((origin) => !covers(sites.granted, origin));
  switch (method) {
    case "request": {
      const isAgreed = await extension.askUser(() => ask({ ...wanted, optionalOrigins: missing }));
      if (isAgreed === true) await extension.grantHosts([...sites.granted, ...missing]);
      return isAgreed;
    }
    case "contains":
      return missing.length === 0 && ask({ ...wanted, optionalOrigins: [] });
    case "getAll": {
      const all = (await ask({})) as Permissions;
      return { ...all, origins: [...(all.origins ?? []), ...sites.granted] };
    }
    case "remove":
      await extension.grantHosts(sites.granted.filter((origin) => !origins.includes(origin)));
  }
  return ask(wanted);
}

/** The stars of the one stand for themselves in the other. */
function covers(patterns: readonly string[], origin: string): boolean {
  if (patterns.includes(origin)) return true;
  const all = matchPatterns(patterns);
  const address = origin.replace("<all_urls>", "*://*/*").replace(/\*$/, "");
  const schemes = address.startsWith("*:") ? ["http:", "https:"] : [""];
  return schemes.every((scheme) => all.test(scheme ? scheme + address.slice(2) : address));
}
