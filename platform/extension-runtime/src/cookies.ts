import type { Protocol } from "devtools-protocol";
import type { BackgroundPage } from "./background-page.ts";
import type { RunningExtension } from "./running-extension.ts";

type StoredCookie = Protocol.Network.Cookie;

interface CookieDetails {
  url?: string;
  name?: string;
  domain?: string;
  path?: string;
  value?: string;
  secure?: boolean;
  httpOnly?: boolean;
  session?: boolean;
  sameSite?: string;
  expirationDate?: number;
}

const sameSites: Record<string, Protocol.Network.CookieSameSite> = {
  no_restriction: "None",
  lax: "Lax",
  strict: "Strict",
};

/** `chrome.cookies`, of the sites that the extension may reach. */
export class Cookies {
  constructor(private readonly background: BackgroundPage) {}

  async call(extension: RunningExtension, method: string, [input]: unknown[]): Promise<unknown> {
    const details = (input ?? {}) as CookieDetails;
    const { url, name } = details;
    switch (method) {
      case "get":
        return (await this.find(extension, details))[0] ?? null;
      case "getAll":
        return this.find(extension, details);
      case "getAllCookieStores":
        return [{ id: "0", tabIds: [] }];
      case "set": {
        this.require(extension, url);
        const { sameSite = "", expirationDate: expires, session: _, ...rest } = details;
        const cookie = { ...rest, expires, name: name ?? "", sameSite: sameSites[sameSite] };
        await this.background.send("Network.setCookie", { value: "", ...cookie });
        return (await this.find(extension, { url, name }))[0] ?? null;
      }
      case "remove":
        this.require(extension, url);
        await this.background.send("Network.deleteCookies", { url, name: name ?? "" });
        return { url, name, storeId: "0" };
    }
    throw new Error(`chrome.cookies.${method} is not available`);
  }

  private async find(extension: RunningExtension, details: CookieDetails) {
    const { url, name, domain, path, secure, session } = details;
    if (url) this.require(extension, url);
    const answer = url
      ? await this.background.send("Network.getCookies", { urls: [url] })
      : await this.background.send("Network.getAllCookies", {});
    const { cookies } = answer as { cookies: StoredCookie[] };
    const wanted = domain?.replace(/^\./, "");
    return cookies
      .filter((cookie) => {
        const host = cookie.domain.replace(/^\./, "");
        const address = `http${cookie.secure ? "s" : ""}://${host}/`;
        return (
          (name === undefined || cookie.name === name) &&
          (wanted === undefined || `.${host}`.endsWith(`.${wanted}`)) &&
          (path === undefined || cookie.path === path) &&
          (secure === undefined || cookie.secure === secure) &&
          (session === undefined || cookie.session === session) &&
          (url !== undefined || extension.sites.mayReach(address))
        );
      })
      .map(describe);
  }

  private require({ sites }: RunningExtension, url = "") {
    if (!sites.mayReach(url)) throw new Error(`No host permissions for cookies at url: "${url}".`);
  }
}

function describe({
  name,
  value,
  domain,
  path,
  secure,
  httpOnly,
  session,
  expires,
  sameSite,
}: StoredCookie) {
  const known = Object.keys(sameSites).find((key) => sameSites[key] === sameSite);
  return {
    ...{ name, value, domain, path, secure, httpOnly, session },
    hostOnly: !domain.startsWith("."),
    sameSite: known ?? "unspecified",
    storeId: "0",
    ...(!session && { expirationDate: expires }),
  };
}
