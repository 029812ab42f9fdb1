/*
 * Turns browser history rows into recent items, and supplies the comparison form and the host
 * label of an address.
 */
import { parseUrl } from "../../../url/own-addresses.ts";
import type { HistoryRow } from "../../browser/history/visited-pages.ts";
import type { RecentItem } from "./recent-item.ts";

/**
 * "utm_" matches as a prefix, the other names only as a whole.
 */
const trackingParam = /^(utm_|(fbclid|gclid|gbraid|mc_cid|mc_eid|msclkid|twclid|wbraid)$)/i;

/** The form in which two addresses of one page are equal. */
export function normalizeRecentUrl(text: string): string {
  const url = parseUrl(text);
  if (!url) return text.replace(/\/*(#.*)?$/s, "").toLowerCase();
  const params = [...url.searchParams]
    .filter(([name]) => !trackingParam.test(name))
    .sort(([a], [b]) => a.localeCompare(b));
  url.search = new URLSearchParams(params).toString();
  const path = url.pathname.replace(/\/+$/, "") || "/";
  return `${url.protocol}//${url.host}${path}${url.search}`.toLowerCase();
}

export function hostLabel(url: string): string {
  return parseUrl(url)?.host.replace(/^www\./i, "") ?? url;
}

/**
 * A blank title gives way to the host label, and so does a bare host name: "localhost" on port
 * 3000 becomes "localhost:3000".
 */
export function recentFromHistoryRow(row: HistoryRow): RecentItem {
  const url = parseUrl(row.url);
  const subtitle = hostLabel(row.url);
  const title = row.title?.trim();
  // Servers on one host differ only by their ports.
  const lacksPort = url?.port && title?.toLowerCase() === url.hostname;
  return {
    kind: "site",
    id: row.url,
    title: title && !lacksPort ? title : subtitle,
    subtitle,
    faviconUrl: row.favicon_url,
    timestamp: row.last_visit_time,
    visitCount: row.visit_count,
  };
}
