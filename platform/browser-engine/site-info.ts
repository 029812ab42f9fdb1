import type { PageDebugger } from "#platform/desktop/contract.ts";
import type { OperationContext, SiteInfo } from "./contract.ts";
import type { EngineTabs } from "./engine-tabs.ts";
import type { EngineProfiles } from "./profiles.ts";
import { protocolOf } from "./protocol.ts";

interface SiteCookie {
  name: string;
  domain: string;
  path: string;
}

export function createSiteInfo(tabs: EngineTabs, profiles: EngineProfiles): SiteInfo {
  const siteOf = (context: OperationContext) => {
    const tab = tabs.named(context);
    const { url } = tab.status;
    return { tab, url, origin: originOf(url), protocol: protocolOf(tab.page) };
  };
  return {
    async getInfo(context) {
      const { tab, url, origin, protocol } = siteOf(context);
      const cookies = await readCookies(protocol, url);
      const cookieDomains: Record<string, number> = {};
      for (const { domain } of cookies) cookieDomains[domain] = (cookieDomains[domain] ?? 0) + 1;
      return {
        url,
        origin,
        isSecure: tab.certificate.isSecure(tab.page),
        certificate: await tab.certificate.read(tab.page),
        cookieCount: cookies.length,
        cookieDomains,
        permissions: profiles.permissionsOf(tab.status.profileId).list(origin),
      };
    },
    async clearSiteData(context) {
      const { url, origin, protocol } = siteOf(context);
      const { hostname } = new URL(url);
      // Those of embedded sites keep the user signed in elsewhere.
      const isOwn = ({ domain }: SiteCookie) =>
        `.${hostname}`.endsWith(`.${domain.replace(/^\./, "")}`);
      const cookies = await readCookies(protocol, url);
      await deleteCookies(protocol, cookies.filter(isOwn));
      await protocol.send("Storage.clearDataForOrigin", { origin, storageTypes: "all" });
    },
    async deleteDomainCookies(context, domain) {
      const { url, protocol } = siteOf(context);
      const cookies = await readCookies(protocol, url);
      await deleteCookies(
        protocol,
        cookies.filter((cookie) => cookie.domain === domain),
      );
    },
    async setPermission(context, permission, value) {
      const { profileId, url } = tabs.named(context).status;
      profiles.permissionsOf(profileId).set(originOf(url), permission, value);
    },
  };
}

/** The cookies that the page and its embedded frames get. */
async function readCookies(protocol: PageDebugger, url: string): Promise<SiteCookie[]> {
  const ask = async (params?: object) => {
    const answer = (await protocol.send("Network.getCookies", params)) as {
      cookies?: SiteCookie[];
    };
    return answer.cookies ?? [];
  };
  const cookies = await ask();
  // A page that has crashed has no frames any more.
  return cookies.length > 0 ? cookies : ask({ urls: [url] });
}

async function deleteCookies(protocol: PageDebugger, cookies: SiteCookie[]) {
  for (const { name, domain, path } of cookies) {
    await protocol.send("Network.deleteCookies", { name, domain, path });
  }
}

function originOf(url: string): string {
  return URL.canParse(url) ? new URL(url).origin : "";
}
