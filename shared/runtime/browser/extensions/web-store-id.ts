/** The extension that a page of the Chrome Web Store is about. */
export function webStoreExtensionId(url: string): string | null {
  const path = URL.parse(url)?.pathname ?? "";
  return /\/detail\/[^/]+\/([a-z]{32})(?![^/])/.exec(path)?.[1] ?? null;
}
