import { appHostUrl } from "./app-address.ts";

/** The page of results for a text. */
export function webSearchUrl(text: string, apiBaseUrl: string): string {
  return `${webSearchOrigin(apiBaseUrl)}/search?q=${encodeURIComponent(text)}`;
}

/** Where the search engine has its start page. */
export function webSearchOrigin(apiBaseUrl: string): string {
  const { WEB_SEARCH_ORIGIN } = import.meta.env;
  const isOrigin = WEB_SEARCH_ORIGIN.includes("://");
  return isOrigin ? WEB_SEARCH_ORIGIN : appHostUrl(WEB_SEARCH_ORIGIN, apiBaseUrl);
}
