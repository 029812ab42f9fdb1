import type { Context } from "hono";
import { html, raw } from "hono/html";
import type { ContentfulStatusCode } from "hono/utils/http-status";
import { errorBody } from "./refusal.ts";

type Markup = ReturnType<typeof html>;

const style = `
  :root { color-scheme: light dark; font: 14px/1.5 system-ui, sans-serif; }
  main { max-width: 22rem; margin: 15vh auto 2rem; padding: 0 1.5rem; }
  main:has(table) { max-width: 40rem; }
  h1 { margin: 0 0 0.25rem; font-size: 20px; font-weight: 600; }
  p { margin: 0 0 1.5rem; opacity: 0.7; }
  label, input { display: block; box-sizing: border-box; width: 100%; }
  input, button { padding: 0.5rem 0.875rem; border: 1px solid #8886; border-radius: 8px; font: inherit; }
  input { margin: 0.25rem 0 1rem; background: none; }
  button { background: none; cursor: pointer; }
  button:first-of-type { border-color: CanvasText; background: CanvasText; color: Canvas; }
  table { width: 100%; border-collapse: collapse; font-variant-numeric: tabular-nums; }
  th, td { padding: 0.5rem 1rem 0.5rem 0; border-bottom: 1px solid #8884; text-align: left; }`;

/** One of the few pages that the service writes itself. */
export function plainPage(title: string, content: Markup): Markup {
  return html`<!doctype html>
    <html lang="en">
      <meta charset="utf-8" />
      <meta name="viewport" content="width=device-width, initial-scale=1" />
      <title>${title}</title>
      <link rel="icon" href="data:," />
      <style>${raw(style)}</style>
      <main><h1>${title}</h1>${content}</main>
    </html>`;
}

/** JSON for programs, and a page for a person who has opened an address. */
export function errorAnswer(
  c: Context,
  status: ContentfulStatusCode,
  text: string,
  details: object = {},
) {
  if (isPerson(c)) return c.html(plainPage(text, html``), status);
  return c.json({ ...errorBody(text), ...details }, status);
}

export function missingAnswer(c: Context) {
  const { method, path } = c.req;
  const text = isPerson(c) ? "There is nothing at this address." : `There is no ${method} ${path}.`;
  return errorAnswer(c, 404, text);
}

function isPerson(c: Context): boolean {
  return c.req.header("Accept")?.includes("text/html") ?? false;
}
