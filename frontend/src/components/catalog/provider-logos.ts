/** One file a provider, by its key; `default` stands for all others. */
const files = import.meta.glob<string>("./provider-logos/*.svg", {
  query: "?raw",
  import: "default",
  eager: true,
});

function logoOf(provider: string): string | undefined {
  return files[`./provider-logos/${provider}.svg`];
}

export function hasProviderLogo(provider: string): boolean {
  // `default` is a key like others in the file names, but stands for no provider, so it is ruled
  // out before the lookup.
  return provider !== "default" && logoOf(provider) !== undefined;
}

export function providerLogoMarkup(provider: string): string {
  return logoOf(provider) ?? logoOf("default") ?? "";
}

export function providerLogoDataUrl(provider: string): string {
  // Encoding is needed because a bare `#`, as in a hex colour, would end the data and cut the
  // picture off.
  return `data:image/svg+xml;utf8,${encodeURIComponent(providerLogoMarkup(provider))}`;
}
