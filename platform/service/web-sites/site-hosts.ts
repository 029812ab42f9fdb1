import { Hono } from "hono";
import { getCookie, setCookie } from "hono/cookie";
import { withFaults } from "../dev/faults.ts";
import type { ServiceEnv } from "../env.ts";
import { openStoredFile } from "../files/open-file.ts";
import { serveFile } from "../files/serve-file.ts";
import type { ServiceParts } from "../parts.ts";
import { clipWebm, toneWav } from "../samples/media.ts";
import { adSite } from "./ad-pages.ts";
import { completedSearches, searchEngine, searchResults, searchStart } from "./search-pages.ts";
import { largeFile, smallFile } from "./site-files.ts";
import { type Site, type SiteFile, siteIcon, sitePage, villages } from "./site-page.ts";
import { villagePages, waitOf } from "./village-pages.ts";

const hostPattern = /^(one|two|search|ads)\.localhost(:\d+)?$/i;

const YEAR_S = 365 * 24 * 3600;

type WebSiteName = "one" | "two" | "search" | "ads";

/** The web site that a request's `Host` leads to. */
export function webSiteName(host: string): WebSiteName | null {
  const name = hostPattern.exec(host)?.[1]?.toLowerCase();
  return (name as WebSiteName | undefined) ?? null;
}

/** Web sites and a search engine, to try a browser with. Nothing else answers under their names. */
export function webSites(parts: ServiceParts): Record<WebSiteName, Hono<ServiceEnv>> {
  const { one, two } = villages(parts.settings.originOf);
  return {
    one: villageSite(parts, one, two),
    two: villageSite(parts, two, one),
    search: searchSite(parts, [one, two]),
    ads: adSite(),
  };
}

function villageSite({ clock, faults }: ServiceParts, site: Site, other: Site): Hono<ServiceEnv> {
  const host = new Hono<ServiceEnv>();
  host.use(withFaults(faults));

  const files: Record<string, SiteFile> = {
    "/picture": site.picture,
    "/film.webm": ["video/webm", clipWebm],
    "/film.wav": ["audio/wav", toneWav],
  };
  for (const [path, [mimeType, bytes]] of Object.entries(files)) {
    host.get(path, (c) => serveFile(c, openStoredFile({ mimeType, content: bytes() }), {}));
  }
  host.get("/icon.svg", (c) => c.body(siteIcon(site), 200, { "Content-Type": "image/svg+xml" }));

  host.get("/files/small.txt", (c) => smallFile(c, site));
  host.get("/files/big.bin", (c) => largeFile(c, { clock }));

  host.use("/slow", async (c, next) => {
    await new Promise<void>((resolve) => clock.after(waitOf(c.req.query()), resolve));
    await next();
  });

  for (const [path, describe] of Object.entries(villagePages)) {
    host.get(path, (c) => {
      const count = (Number(getCookie(c, "visits")) || 0) + 1;
      if (path === "/form") setCookie(c, "visits", String(count), { maxAge: YEAR_S });
      return c.html(sitePage(site, describe({ site, other, count, query: c.req.query() })));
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
    const name = /^[a-z\d]/i.exec(c.req.query("domain") ?? "")?.[0]?.toUpperCase() ?? "?";
    return c.body(siteIcon({ name, colour: "#6b6f7a" }), 200, { "Content-Type": "image/svg+xml" });
  });
  return host.get("/search", async (c) =>
    c.html(await searchResults(sites, c.req.query("q") ?? "")),
  );
}
