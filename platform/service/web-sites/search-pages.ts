/*
 * Renders the start page and the result page of a small search engine, and proposes completions.
 * There is no index: a search with at least one word renders the village pages of both sites anew,
 * reduces them to text in small letters and keeps those that contain every word. Results come in
 * the order of the sites and, within a site, of the page table.
 */
import { html } from "hono/html";
import { type Markup, type Site, sitePage } from "./site-page.ts";
import { villagePages } from "./village-pages.ts";

export const searchEngine = { name: "Search", colour: "#3d5a98" };

const field = (words: string) => html`<form action="/search" role="search">
  <label>Search the villages <input name="q" type="search" value="${words}" autofocus /></label>
  <button>Search</button>
</form>`;

interface FoundPage {
  url: string;
  title: string;
  lead: string;
  /** All that one can read on it, in small letters. */
  text: string;
}

export function searchStart(): Markup {
  const lead = "Finds the pages of two small villages, and nothing else.";
  return sitePage(searchEngine, { title: "Find a page", lead, content: field("") });
}

/** The pages that have all of these words. */
export async function searchResults(sites: [Site, Site], query: string): Promise<Markup> {
  const words = query.toLowerCase().match(/\S+/g) ?? [];
  // Without this check a blank query would find all pages, since `every` holds for an empty list.
  const pages = words.length > 0 ? await readPages(sites) : [];
  const found = pages.filter(({ text }) => words.every((word) => text.includes(word)));
  const results = found.map(
    ({ url, title, lead }) =>
      html`<li><a href="${url}">${title}</a><br /><small>${url}</small><br />${lead}</li>`,
  );
  // `||` turns 0 into "No", so the lead reads "No pages found.", "1 page found." or "2 pages
  // found."
  const count = found.length === 1 ? "1 page" : `${found.length || "No"} pages`;
  return sitePage(searchEngine, {
    title: query,
    lead: `${count} found.`,
    content: html`${field(query)}
      <ol>${results}</ol>`,
  });
}

async function readPages([one, two]: [Site, Site]): Promise<FoundPage[]> {
  const visits = [
    { site: one, other: two },
    { site: two, other: one },
  ];
  const pages = visits.flatMap((visit) =>
    Object.entries(villagePages).map(async ([path, describe]) => {
      const { title, lead, content } = describe({
        ...visit,
        count: 1,
        sent: new URLSearchParams(),
      });
      // The script alternative has to stand first, or else only the tags would go and the code
      // would count as text. A space replaces each match, so that words of neighbouring elements
      // do not grow together.
      const readable = String(await content).replace(/<script>.*?<\/script>|<[^>]*>/gs, " ");
      const text = `${visit.site.name} ${title} ${lead} ${readable}`.toLowerCase();
      return {
        url: `${visit.site.origin}${path}`,
        title: `${title} – ${visit.site.name}`,
        lead,
        text,
      };
    }),
  );
  return Promise.all(pages);
}

const endings = ["size", "sale", "repair", "near me", "for running", "test", "brand", "history"];

/** What a search engine proposes while somebody types. */
export function completedSearches(text: string): [string, string[]] {
  if (/nothing/i.test(text)) return [text, []];
  const capital = text.charAt(0).toUpperCase() + text.slice(1);
  // "shoes" gives "Shoes", and "Shoes" gives "shoes".
  const inOtherLetters = capital === text ? text.toLowerCase() : capital;
  return [text, [text, inOtherLetters, ...endings.map((ending) => `${text} ${ending}`)]];
}
