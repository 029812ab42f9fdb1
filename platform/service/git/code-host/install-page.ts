/*
 * Serves two routes on one address. GET shows a form for the name of an account, or the outdated
 * page when the key in the path is not open. POST hands key and name to installations, whose
 * answer decides which page comes back.
 */
import { Hono } from "hono";
import { html } from "hono/html";
import type { ServiceEnv } from "../../env.ts";
import type { ServiceParts } from "../../parts.ts";
import { plainPage } from "../../plain-page.ts";

/** Where the user of a code host opens an account's repositories to a space. Whoever has its address is that user. */
export function installPage({ installations }: ServiceParts): Hono<ServiceEnv> {
  return new Hono<ServiceEnv>()
    .get("/:key", (c) => {
      return c.html(installations.isOpen(c.req.param("key")) ? form : outdated);
    })
    .post("/:key", async (c) => {
      const { account } = await c.req.parseBody();
      const name = String(account).trim();
      // An empty name never reaches install, and ends on the same page as a key that is refused.
      const isInstalled = name !== "" && installations.install(c.req.param("key"), name);
      return c.html(isInstalled ? installed(name) : outdated);
    });
}

const form = plainPage(
  "Install GitHub App",
  html`<p>This page stands in for GitHub on your machine. The sample repositories belong to “acme”.</p>
    <form method="post">
      <label>Account <input name="account" value="acme" required autofocus /></label>
      <button>Install</button>
    </form>`,
);

/**
 * The html tag escapes the account, which is whatever was typed into the form.
 */
const installed = (account: string) =>
  plainPage("Installed", html`<p>${account} is connected. You can close this page.</p>`);

const outdated = plainPage(
  "Out of date",
  html`<p>Press “Install GitHub App” again to get a new page.</p>`,
);
