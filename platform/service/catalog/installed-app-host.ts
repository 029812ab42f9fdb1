import { Hono } from "hono";
import { html, raw } from "hono/html";
import { readAppDefinition } from "#shared/types/app-definition.ts";
import { appHostUrl, appLoaderPath, TOVANE_APP_TOKEN_HEADER } from "#shared/url/app-address.ts";
import type { ServiceEnv } from "../env.ts";
import type { ServiceParts } from "../parts.ts";
import { plainPage } from "../plain-page.ts";
import { Refusal } from "../refusal.ts";
import { appDomain } from "../settings.ts";

const hostPattern = new RegExp(`^installed-([\\da-f-]{36})\\.${appDomain.replaceAll(".", "\\.")}$`);

/** Asks the program around it who uses the app, and leads on to the app with the answer. */
const loaderScript = `
addEventListener("message", ({ source, data }) => {
  if (source !== parent || data?.type !== "tovane-app-identity") return;
  sessionStorage.setItem("token", data.token);
  location.replace("/");
});
parent.postMessage({ type: "tovane-loader-ready" }, "*");`;

/** Shows who uses the app. The desktop program adds its token itself; in a browser, the loader has left one. */
const appScript = `
const token = sessionStorage.getItem("token");
const ask = (headers) => fetch("/visitor", { headers });
ask({}).then(async (first) => {
  const answer = first.ok || !token ? first : await ask({ "${TOVANE_APP_TOKEN_HEADER}": token });
  if (!answer.ok) return;
  const { email, space } = await answer.json();
  document.querySelector("output").textContent = email + " uses it in " + space + ".";
});`;

/** The installed app that a request's `Host` leads to. */
export function installedAppId(host: string): string | null {
  return hostPattern.exec(host.replace(/:\d+$/, ""))?.[1] ?? null;
}

export function installedAppUrl(itemId: string, serviceUrl: string): string {
  return appHostUrl(`installed-${itemId}.${appDomain}`, serviceUrl);
}

/** What a launch identity opens, beside its user. */
export function launchAudience(spaceId: string, itemId: string): string {
  return `app:${spaceId}/${itemId}`;
}

/** The pages that stand in for the apps of the catalogue, each under a host of its own. */
export function installedAppHost(parts: ServiceParts): Hono<ServiceEnv> {
  const { rows, settings, tokens, users } = parts;
  const itemOf = (host = "") => {
    const item = rows.read("drive_items", installedAppId(host) ?? "");
    const app = item && !item.deleted_at && rows.read("apps", item.app_id);
    if (app) return { item, app };
    throw new Refusal(404, "This app is no longer installed.");
  };
  const host = new Hono<ServiceEnv>();

  host.get("/visitor", async (c) => {
    const { item } = itemOf(c.req.header("Host"));
    const audience = launchAudience(String(item.space_id), item.id);
    const claims = await tokens.verify(c.req.header(TOVANE_APP_TOKEN_HEADER) ?? "", audience);
    const user = claims && users.byId(claims.identity);
    if (!user) throw new Refusal(401, "This app does not know you.");
    const space = rows.read("spaces", item.space_id)?.name;
    return c.json({ email: user.email, space });
  });

  const framed = `frame-ancestors ${settings.pageOrigins.join(" ")}`;

  host.get(appLoaderPath, (c) => {
    const { app } = itemOf(c.req.header("Host"));
    c.header("Content-Security-Policy", framed);
    const content = html`<p>Opening …</p><script>${raw(loaderScript)}</script>`;
    return c.html(plainPage(app.title || app.slug || "", content));
  });

  return host.get("/", (c) => {
    const { app } = itemOf(c.req.header("Host"));
    const tools = readAppDefinition(app.definition).toolNames.join(", ");
    c.header("Content-Security-Policy", framed);
    return c.html(
      plainPage(
        app.title || app.slug || "",
        html`<p>This page stands in for the app. <output></output></p>
          ${tools && html`<p>Your AI can use: ${tools}</p>`}
          <script>${raw(appScript)}</script>`,
      ),
    );
  });
}
