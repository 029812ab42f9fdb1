/*
 * Answers cookie calls by sending DevTools Network commands through the background page and
 * reshaping Chromium's cookies into the form extensions expect. Setting and removing first check
 * that the extension may reach the address, and setting then reads the cookie back through the
 * search that serves the two reading calls. Changes come from a separate loop: a timer fetches all
 * cookies, compares them with the last snapshot and tells the extensions that listen. The loop
 * rearms itself while somebody listens and drops its snapshot when nobody does, so it has to be
 * started again for a later listener.
 */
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

/** Chromium tells nobody of a change, so they are compared this often while an extension wants to hear of it. */
const lookMs = 2000;

/** `chrome.cookies`, of the sites that the extension may reach. */
export class Cookies {
  private timer: NodeJS.Timeout | null = null;
  private known: Map<string, StoredCookie> | null = null;

  constructor(
    private readonly background: BackgroundPage,
    private readonly extensions: ReadonlyMap<string, RunningExtension>,
  ) {}

  /** Until nobody listens any more. */
  watch() {
    // One timer at a time: it stays set until the look is over, so further calls meanwhile start
    // no second loop. Without a snapshot the first look comes at once and only lays down what
    // later ones compare with. Being unref'd, the timer doesn't keep the process alive.
    this.timer ??= setTimeout(
      async () => {
        const listening = [...this.extensions.values()].filter((one) => one.listensTo(changed));
        // If fetching fails, the snapshot stays as it was, and the next look compares with that
        // older state.
        if (listening.length > 0) await this.compare(listening).catch(() => {});
        else this.known = null;
        // Cleared before the loop goes on, or the ??= in watch would find the old timer and arm no
        // new one.
        this.timer = null;
        if (listening.length > 0) this.watch();
      },
      this.known ? lookMs : 0,
    ).unref();
  }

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
        // The session flag is left out, as a cookie without an expiry is a session cookie anyway.
        // The expiry only changes its name.
        const { sameSite = "", expirationDate: expires, session: _, ...rest } = details;
        const domain = details.domain && domainFor(details);
        const cookie = {
          ...rest,
          domain,
          expires,
          name: name ?? "",
          sameSite: sameSites[sameSite],
        };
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

  private async compare(listening: RunningExtension[]) {
    const all = (await this.background.send("Network.getAllCookies", {})) as {
      cookies: StoredCookie[];
    };
    const found = new Map(all.cookies.map((cookie) => [keyOf(cookie), cookie]));
    const { known } = this;
    this.known = found;
    if (!known) return;
    const tell = (cookie: StoredCookie, removed: boolean, cause: string) => {
      const change = { removed, cookie: describe(cookie), cause };
      for (const extension of listening) {
        if (extension.sites.mayReach(addressOf(cookie))) extension.tell(changed, [change]);
      }
    };
    for (const [key, cookie] of known) {
      // A value going from "a" to "b" under the same key gives two events: the old cookie removed
      // as "overwrite", then the new one added as "explicit". A change of expiry or flags alone
      // gives none.
      const next = found.get(key);
      if (!next) tell(cookie, true, "explicit");
      else if (next.value !== cookie.value) tell(cookie, true, "overwrite");
    }
    for (const [key, cookie] of found) {
      if (known.get(key)?.value !== cookie.value) tell(cookie, false, "explicit");
    }
  }

  private async find(extension: RunningExtension, details: CookieDetails) {
    const { url, name, domain, path, secure, session } = details;
    if (url) this.require(extension, url);
    const answer = url
      ? await this.background.send("Network.getCookies", { urls: [url] })
      : await this.background.send("Network.getAllCookies", {});
    const { cookies } = answer as { cookies: StoredCookie[] };
    // With "example.com" wanted, the host "shop.example.com" passes, as ".shop.example.com" ends
    // with ".example.com", while "notexample.com" doesn't.
    const wanted = domain?.replace(/^\./, "");
    return cookies
      .filter((cookie) => {
        const host = cookie.domain.replace(/^\./, "");
        return (
          (name === undefined || cookie.name === name) &&
          (wanted === undefined || `.${host}`.endsWith(`.${wanted}`)) &&
          (path === undefined || cookie.path === path) &&
          (secure === undefined || cookie.secure === secure) &&
          (session === undefined || cookie.session === session) &&
          (url !== undefined || extension.sites.mayReach(addressOf(cookie)))
        );
      })
      .map(describe);
  }

  private require({ sites }: RunningExtension, url = "") {
    if (!sites.mayReach(url)) throw new Error(`No host permissions for cookies at url: "${url}".`);
  }
}

const changed = "cookies.onChanged";

/** The domain of the address, or one around it. Chromium would take any, and without a dot before it for its host alone. */
function domainFor({ url = "", domain = "", name }: CookieDetails): string {
  const host = new URL(url).hostname;
  const wanted = domain.replace(/^\./, "").toLowerCase();
  // For the host "a.example.com", "example.com" is around it, "com" is refused for want of a dot,
  // and "other.com" because the host doesn't end with it.
  const isAround = wanted.includes(".") && host.endsWith(`.${wanted}`);
  if (wanted !== host && !isAround) {
    throw new Error(`Failed to parse or set cookie named "${name}".`);
  }
  return `.${wanted}`;
}

const keyOf = ({ name, domain, path }: StoredCookie) => [name, domain, path].join("\n");

/**
 * Site permissions are asked by address, which a cookie lacks, so one is made up: a secure cookie
 * of ".example.com" is checked as https at "example.com", always with the root path.
 */
const addressOf = ({ domain, secure }: StoredCookie) =>
  `http${secure ? "s" : ""}://${domain.replace(/^\./, "")}/`;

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
