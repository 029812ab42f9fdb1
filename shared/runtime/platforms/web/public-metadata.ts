/** What search engines and link previews are told of the page. */
export interface PublicSeo {
  title: string;
  metas: { key: string; name: string; value: string }[];
  canonical: string | null;
  jsonLd: string | null;
}

const PUBLIC_SEO_TAGS: [key: string, name: string][] = [
  ["name", "description"],
  ["property", "og:title"],
  ["property", "og:description"],
  ["property", "og:type"],
  ["property", "og:url"],
  ["property", "og:site_name"],
  ["property", "og:image"],
  ["property", "og:image:width"],
  ["property", "og:image:height"],
  ["name", "twitter:card"],
  ["name", "twitter:title"],
  ["name", "twitter:description"],
  ["name", "twitter:image"],
];

const findMeta = (page: Document, key: string, name: string) =>
  page.head.querySelector<HTMLMetaElement>(`meta[${key}="${name}"]`);

const findCanonical = (page: Document) =>
  page.head.querySelector<HTMLLinkElement>('link[rel="canonical"]');

const findJsonLd = (page: Document) =>
  page.head.querySelector<HTMLScriptElement>('script[type="application/ld+json"]');

export function readPublicSeo(page: Document): PublicSeo {
  return {
    title: page.title,
    metas: PUBLIC_SEO_TAGS.map(([key, name]) => ({
      key,
      name,
      value: findMeta(page, key, name)?.content.trim() ?? "",
    })).filter(({ value }) => value),
    canonical: findCanonical(page)?.getAttribute("href")?.trim() || null,
    jsonLd: findJsonLd(page)?.textContent?.trim() || null,
  };
}

/** Puts back what was read; a tag that has gone since is not made again. */
export function restorePublicSeo(page: Document, seo: PublicSeo) {
  page.title = seo.title;
  for (const { key, name, value } of seo.metas) {
    const meta = findMeta(page, key, name);
    if (meta) meta.content = value;
  }
  const canonical = findCanonical(page);
  if (canonical && seo.canonical) canonical.href = seo.canonical;
  const jsonLd = findJsonLd(page);
  if (jsonLd && seo.jsonLd) jsonLd.textContent = seo.jsonLd;
}

/** Signed in, the title is the window's; the metadata stays public. */
export function applyDocumentTitle(state: {
  document: Document;
  signedIn: boolean;
  appTitle: string | null;
  publicSeo: PublicSeo;
}) {
  if (state.signedIn) state.document.title = state.appTitle || state.publicSeo.title;
  else restorePublicSeo(state.document, state.publicSeo);
}
