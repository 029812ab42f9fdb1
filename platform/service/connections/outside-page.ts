/*
 * Serves the page on which a user names an account and allows its use. The key in the path finds
 * the open page; showing the form leaves that page open, while a successful post connects the
 * account and closes it. Values from an earlier form travel with the page and end up in the
 * account's credentials.
 */
import { randomBytes } from "node:crypto";
import { Hono } from "hono";
import { html } from "hono/html";
import type { ServiceEnv } from "../env.ts";
import { plainPage } from "../plain-page.ts";
import type { ProviderPages } from "../provider-pages.ts";
import { Refusal } from "../refusal.ts";
import type { SecretPayload } from "../vault/vault.ts";
import type { AccountPlace, ConnectedAccounts } from "./connected-accounts.ts";

export interface AccountPage extends AccountPlace {
  /** What a form before it has asked for. */
  values: SecretPayload;
}

/** Stands in for the page of a provider, where a user names an account and lets the agents in. */
export function outsidePage(
  accounts: ConnectedAccounts,
  pages: ProviderPages<AccountPage>,
): Hono<ServiceEnv> {
  const routes = new Hono<ServiceEnv>();
  // Also turns refusals thrown while connecting into a readable page with their status; other
  // errors go on up.
  routes.onError((error, c) => {
    if (!(error instanceof Refusal)) throw error;
    return c.html(plainPage("Not connected", html`<p>${error.message}</p>`), error.status);
  });
  return routes
    .get("/:key", (c) => {
      const page = pages.find(c.req.param("key"));
      if (!page) return c.html(outdated, 410);
      const { title } = accounts.connectorFor(page);
      return c.html(form(title));
    })
    .post("/:key", async (c) => {
      const { name } = await c.req.parseBody();
      const displayName = String(name ?? "").trim();
      const key = c.req.param("key");
      // Looked up after the body has been awaited. Nothing is awaited from here to the close, so
      // of two posts at once the second finds no page.
      const page = pages.find(key);
      if (!page) return c.html(outdated, 410);
      if (!displayName) throw new Refusal(400, "The account needs a name.");
      const credentials = { ...page.values, access_token: randomBytes(16).toString("hex") };
      // Connecting comes before closing: if it throws, the page stays open for another try.
      accounts.connect(page, { displayName, descriptor: "" }, credentials);
      pages.close(key);
      return c.html(connected(displayName));
    });
}

const form = (title: string) =>
  plainPage(
    `Connect ${title}`,
    html`<p>This page stands in for the one of ${title}, and sends nothing there.</p>
      <form method="post">
        <label>Account <input name="name" required autofocus /></label>
        <button>Allow</button>
      </form>`,
  );

const connected = (name: string) =>
  plainPage("Connected", html`<p>${name} is connected. You can close this page.</p>`);

const outdated = plainPage(
  "Out of date",
  html`<p>Connect the account once more to get a new page.</p>`,
);
