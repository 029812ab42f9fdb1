import { appHostUrl } from "./app-address.ts";

/** The page of results for a text. */
export function webSearchUrl(text: string, apiBaseUrl: string): string {
  return `${webSearchOrigin(apiBaseUrl)}/search?q=${encodeURIComponent(text)}`;
}

/** Where the search engine has its start page. */
export function webSearchOrigin(apiBaseUrl: string): string {
  return originOf(import.meta.env.WEB_SEARCH_ORIGIN, apiBaseUrl);
}

/** What others look for who begin with this text. */
export function webSuggestUrl(text: string, apiBaseUrl: string): string {
  return `${webSuggestAddress(apiBaseUrl)}?client=firefox&q=${encodeURIComponent(text)}`;
}

export function webSuggestAddress(apiBaseUrl: string): string {
  return `${originOf(import.meta.env.WEB_SUGGEST_ORIGIN, apiBaseUrl)}/complete/search`;
}

/** An icon of a page's site, from who has one for each; null for what is no address. */
export function siteIconUrl(pageUrl: string, apiBaseUrl: string): string | null {
  const domain = URL.parse(pageUrl)?.hostname;
  if (!domain) return null;
  const query = new URLSearchParams({ domain, sz: "32" });
  return `${originOf(import.meta.env.FAVICON_ORIGIN, apiBaseUrl)}/s2/favicons?${query}`;
}

export function originOf(hostOrOrigin: string, apiBaseUrl: string): string {
  return hostOrOrigin.includes("://") ? hostOrOrigin : appHostUrl(hostOrOrigin, apiBaseUrl);
}
