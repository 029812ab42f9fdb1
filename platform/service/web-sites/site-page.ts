/*
 * Renders the frame that the pages of the sample sites share, from the look of a site and the
 * content of a page, and draws the site's icon. Plain strings are escaped by the `html` template,
 * while markup that `html` or `raw` has made goes in unchanged. So titles and leads can be passed
 * as they are, but content has to be markup already.
 */
import { html, raw } from "hono/html";
import type { Bytes } from "../files/file-place.ts";

/**
 * May be a promise, because `html` waits for promises among its values; `readPages` therefore
 * awaits it before making a string of it.
 */
export type Markup = ReturnType<typeof html>;

export type SiteFile = [mimeType: string, bytes: () => Bytes];

/** What all pages of a web site have. */
export interface SiteLook {
  name: string;
  /**
   * Ends up in CSS, in the theme colour and in the `fill` of the icon, so all three have to
   * understand it.
   */
  colour: string;
}

/** The web site of a village. */
export interface Site extends SiteLook {
  /**
   * Has no slash at the end, since paths that begin with one are appended directly.
   */
  origin: string;
  /** Of the ads on its pages. */
  adOrigin: string;
  picture: SiteFile;
}

const style = `
  * { box-sizing: border-box; }
  :root { color-scheme: light; --ink: #26231f; --paper: #fbf8f2; --line: #e2dccf; }
  :root.dark { color-scheme: dark; --ink: #d8dce8; --paper: #10131c; --line: #2b3040; }
  body { margin: 0; background: var(--paper); color: var(--ink); font: 17px/1.6 Georgia, serif; }
  header { background: var(--colour); color: white; }
  header div, main { max-width: 44rem; margin: 0 auto; padding: 1rem 1.5rem; }
  header a { color: inherit; font-weight: bold; text-decoration: none; }
  main { padding-bottom: 4rem; }
  h1 { margin: 1rem 0 0; font-size: 2.2rem; line-height: 1.2; }
  a { color: var(--colour); }
  .dark header { background: var(--line); }
  .dark main a { color: #9db8ff; }
  .lead { margin: 0.5rem 0 2rem; font-size: 1.2rem; opacity: 0.75; }
  img, video, iframe { display: block; width: 100%; border: 0; border-radius: 10px; }
  figure { margin: 2rem 0; }
  figcaption { font-size: 0.9rem; opacity: 0.75; }
  label { display: block; margin: 0 0 1rem; }
  input, select, textarea, button { font: inherit; color: inherit; }
  input:not([type=checkbox], [type=radio]), select, textarea, [contenteditable] { display: block; width: 100%; padding: 0.5rem 0.75rem;
    border: 1px solid var(--line); border-radius: 8px; background: white; }
  button { margin: 0 0.5rem 0.5rem 0; padding: 0.5rem 1rem; border: 0; border-radius: 8px;
    background: var(--colour); color: white; cursor: pointer; }
  fieldset { margin: 0 0 1rem; padding: 0; border: 0; }
  li { margin: 0.4rem 0; }`;

export interface PageContent {
  title: string;
  lead: string;
  content: Markup;
  isDark?: boolean;
}

export function sitePage(
  { name, colour }: SiteLook,
  { title, lead, content, isDark }: PageContent,
): Markup {
  // The dark theme colour repeats the dark `--line` of the style, which the header then has as its
  // background, so the two have to change together.
  return html`<!doctype html>
    <html lang="en" class="${isDark ? "dark" : ""}" style="--colour: ${colour}">
      <meta charset="utf-8" />
      <meta name="viewport" content="width=device-width, initial-scale=1" />
      <meta name="theme-color" content="${isDark ? "#2b3040" : colour}" />
      <title>${title} – ${name}</title>
      <link rel="icon" href="/icon.svg" />
      <style>${raw(style)}</style>
      <header><div><a href="/">${name}</a></div></header>
      <main>
        <h1>${title}</h1>
        <p class="lead">${lead}</p>
        ${content}
      </main>
    </html>`;
}

/** The first letter of a site on its colour. */
export function siteIcon({ name, colour }: SiteLook): string {
  // A number at the end wins over the first letter: "Site 12" gives "12", and "One" gives "O".
  return `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 32 32"><circle cx="16" cy="16" r="16" fill="${colour}"/><text x="16" y="23" font-family="Georgia, serif" font-size="20" font-weight="bold" fill="white" text-anchor="middle">${/\d+$/.exec(name)?.[0] ?? name[0]}</text></svg>`;
}
