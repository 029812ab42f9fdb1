import { t } from "@lingui/core/macro";
import { webSearchUrl } from "../../../url/web-search.ts";
import { faviconGuessUrl } from "../../files/previews/favicon-address.ts";
import type { OmniboxSuggestion } from "./suggestion.ts";

interface KnownPage {
  url: string;
  title: string | null;
  faviconUrl: string | null;
}

export function pageSuggestion(
  kind: "history" | "bookmark",
  { url, title, faviconUrl }: KnownPage,
): OmniboxSuggestion {
  return {
    kind,
    label: title || url,
    subtitle: url,
    faviconUrl: faviconUrl || faviconGuessUrl(url) || undefined,
    primary: { type: "navigate", url },
  };
}

/** Without a known sign it has none: to look for one would tell each site whose name is typed on the way to another. */
export function goToUrlSuggestion(
  typed: string,
  url: string,
  faviconUrl: string | null,
): OmniboxSuggestion {
  return {
    kind: "go-to-url",
    label: typed,
    subtitle: t`Go to website`,
    faviconUrl: faviconUrl ?? undefined,
    primary: { type: "navigate", url },
  };
}

export function searchSuggestion(text: string, apiBaseUrl: string): OmniboxSuggestion {
  return {
    kind: "search",
    label: text,
    primary: { type: "navigate", url: webSearchUrl(text, apiBaseUrl) },
  };
}
