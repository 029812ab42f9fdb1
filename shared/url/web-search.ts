/** The page of results for a text. */
export function webSearchUrl(text: string): string {
  return `${import.meta.env.WEB_SEARCH_ORIGIN}/search?q=${encodeURIComponent(text)}`;
}
