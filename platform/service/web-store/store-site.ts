/*
 * Serves a small extension store: a list, a page for each extension, the address that asks for a
 * package by id, and the packages. Each request looks in `webStore` again, so the site keeps no
 * list of its own. The third address only checks the id and redirects to the package.
 */
import { Hono } from "hono";
import { html } from "hono/html";
import { withFaults } from "../dev/faults.ts";
import type { ServiceEnv } from "../env.ts";
import type { ServiceParts } from "../parts.ts";
import { type SiteLook, sitePage } from "../web-sites/site-page.ts";

const look: SiteLook = { name: "Extensions", colour: "#33507a" };

/** As Chrome's, by the same addresses. The program takes its button over. */
export function storeSite({ faults, webStore }: ServiceParts): Hono<ServiceEnv> {
  const host = new Hono<ServiceEnv>();
  // Comes before the routes, since Hono runs handlers in the order in which they were added.
  host.use(withFaults(faults));
  return host
    .get("/", async (c) => {
      const entries = (await webStore.list()).map(({ id, name, description }) => {
        // The name is there for the reader of the address; the page is found by the id alone.
        const path = `/detail/${encodeURIComponent(name.toLowerCase())}/${id}`;
        return html`<li><a href="${path}">${name}</a><br />${description}</li>`;
      });
      const lead = "What makes the browser yours.";
      return c.html(
        sitePage(look, { title: "Extensions", lead, content: html`<ul>${entries}</ul>` }),
      );
    })
    .get("/detail/:name/:id", async (c) => {
      const found = await webStore.find(c.req.param("id"));
      if (!found) return c.notFound();
      const { name, description } = found;
      const content = html`<button type="button">Add to Chrome</button>`;
      return c.html(sitePage(look, { title: name, lead: description, content }));
    })
    .get("/service/update2/crx", async (c) => {
      // `x` holds a query of its own: `x=id%3Dabc%26uc` is decoded to `id=abc&uc`, which gives
      // `abc`.
      const id = new URLSearchParams(c.req.query("x")).get("id") ?? "";
      return (await webStore.find(id)) ? c.redirect(`/packages/${id}.crx`) : c.notFound();
    })
    .get("/packages/:file", async (c) => {
      const found = await webStore.find(c.req.param("file").replace(/\.crx$/, ""));
      if (!found) return c.notFound();
      const headers = {
        "Content-Type": "application/x-chrome-extension",
        "Cache-Control": "no-store",
      };
      // `file` may return the bytes or a promise of them; the wait takes both.
      return c.body(new Uint8Array(await found.file()), 200, headers);
    });
}
