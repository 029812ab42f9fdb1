/*
 * Maps names below "localhost" to Hono apps: one that all villages share, and one each for the
 * search engine, the ads and the web store. The villages' app learns from the `Host` header of
 * each request which village is meant. Its routes depend on their order: faults and the size limit
 * come first, then files, the wait of "/slow", the account pages and at last the page table.
 */
import { type Context, Hono } from "hono";
import { getCookie, setCookie } from "hono/cookie";
import { withFaults } from "../dev/faults.ts";
import type { ServiceEnv } from "../env.ts";
import { openStoredFile } from "../files/open-file.ts";
import { serveFile } from "../files/serve-file.ts";
import type { ServiceParts } from "../parts.ts";
import { limitBody } from "../request-size.ts";
import { clipWebm, toneWav } from "../samples/media.ts";
import { storeSite } from "../web-store/store-site.ts";
import { accountPages } from "./account-pages.ts";
import { adSite } from "./ad-pages.ts";
import { completedSearches, searchEngine, searchResults, searchStart } from "./search-pages.ts";
import { largeFile, smallFile } from "./site-files.ts";
import { type Site, type SiteFile, siteIcon, sitePage } from "./site-page.ts";
import { villagePages, waitOf } from "./village-pages.ts";
import { type Village, villagesByName } from "./villages.ts";

const yearS = 365 * 24 * 3600;

/** The part before ".localhost" in a request's `Host`, by which a web site is found. */
export function localName(host: string): string {
  // "One.localhost:8080" gives "one", and "accounts.one.localhost" gives "accounts.one". Any other
  // form, such as "localhost" alone, gives an empty string.
  return /^([a-z\d.]+)\.localhost(:\d+)?$/i.exec(host)?.[1]?.toLowerCase() ?? "";
}

/** What answers beside the villages. */
const otherSites: Record<string, (parts: ServiceParts, first: Village) => Hono<ServiceEnv>> = {
  search: (parts, { site, other }) => searchSite(parts, [site, other]),
  ads: () => adSite(),
  webstore: (parts) => storeSite(parts),
};

/** Whether one of these web sites answers under a host name. */
export function isWebSite(hostname: string): boolean {
  const name = localName(hostname);
  // Only the keys matter here, so the name itself serves as origin. `hasOwn` keeps out inherited
  // names such as "constructor".
  return Object.hasOwn(otherSites, name) || villagesByName((site) => site).has(name);
}

/** Web sites and a search engine, to try a browser with. Nothing else answers under their names. */
export function webSites(parts: ServiceParts): Map<string, Hono<ServiceEnv>> {
  const villages = villagesByName(parts.settings.originOf);
  const village = villageSite(parts, villages);
  const first = villages.get("one") as Village;
  return new Map([
    ...[...villages.keys()].map((name) => [name, village] as const),
    ...Object.entries(otherSites).map(([name, make]) => [name, make(parts, first)] as const),
  ]);
}

/** Answers for all villages. */
function villageSite(
  { clock, faults }: ServiceParts,
  villages: Map<string, Village>,
): Hono<ServiceEnv> {
  const host = new Hono<ServiceEnv>();
  // Hono runs handlers in the order of their registration, so this and the limit below act on all
  // routes that follow.
  host.use(withFaults(faults));
  // Forms are read whole, also those that a page sends which the owner has open.
  host.use(limitBody(100_000));
  // The cast takes for granted that the app is only asked under names that are keys of `villages`.
  const villageOf = (c: Context) => villages.get(localName(c.req.header("Host") ?? "")) as Village;

  const files: Record<string, (village: Village) => SiteFile> = {
    "/picture": ({ site }) => site.picture,
    "/film.webm": () => ["video/webm", clipWebm],
    "/film.wav": () => ["audio/wav", toneWav],
  };
  for (const [path, fileOf] of Object.entries(files)) {
    host.get(path, (c) => {
      // `bytes` is a function, so the content is asked for with each request and not when the
      // routes are set up.
      const [mimeType, bytes] = fileOf(villageOf(c));
      return serveFile(c, openStoredFile({ mimeType, content: bytes() }), {});
    });
  }
  host.get("/icon.svg", (c) =>
    c.body(siteIcon(villageOf(c).site), 200, { "Content-Type": "image/svg+xml" }),
  );

  host.get("/files/small.txt", (c) => smallFile(c, villageOf(c).site));
  host.get("/files/big.bin", (c) => largeFile(c, { clock }));

  // Has to be registered before the page table, whose handler answers without calling `next` and
  // would leave no room for the wait.
  host.use("/slow", async (c, next) => {
    await new Promise<void>((resolve) =>
      clock.after(waitOf(new URL(c.req.url).searchParams), resolve),
    );
    await next();
  });

  host.route(
    "/",
    accountPages({ clock }, (c) => villageOf(c).site),
  );

  for (const [path, describe] of Object.entries(villagePages)) {
    host.get(path, (c) => {
      // A missing cookie, or one that is no number, counts as 0, so a first visit gives 1 and a
      // cookie of "1" gives 2.
      const count = (Number(getCookie(c, "visits")) || 0) + 1;
      // Only the guest book stores the raised count. The other pages get it too, but leave the
      // cookie as it was.
      if (path === "/form") setCookie(c, "visits", String(count), { maxAge: yearS });
      const village = villageOf(c);
      const sent = new URL(c.req.url).searchParams;
      return c.html(sitePage(village.site, describe({ ...village, count, sent })));
    });
  }
  return host;
}

function searchSite({ faults }: ServiceParts, sites: [Site, Site]): Hono<ServiceEnv> {
  const host = new Hono<ServiceEnv>();
  host.use(withFaults(faults));
  host.get("/icon.svg", (c) =>
    c.body(siteIcon(searchEngine), 200, { "Content-Type": "image/svg+xml" }),
  );
  host.get("/", (c) => c.html(searchStart()));
  host.get("/complete/search", (c) => c.json(completedSearches(c.req.query("q") ?? "")));
  host.get("/s2/favicons", (c) => {
    // The first letter or digit serves as the name from which the icon is drawn: "shop.example"
    // gives "S", and a missing domain gives "?".
    const name = /^[a-z\d]/i.exec(c.req.query("domain") ?? "")?.[0]?.toUpperCase() ?? "?";
    return c.body(siteIcon({ name, colour: "#6b6f7a" }), 200, { "Content-Type": "image/svg+xml" });
  });
  // For the sample extension "Reader".
  host.get("/greeting", (c) => c.text("Good reading"));
  return host.get("/search", async (c) =>
    c.html(await searchResults(sites, c.req.query("q") ?? "")),
  );
}
