/*
 * Serves the pictures of catalogue entries and lets members of a space install, uninstall and
 * launch apps. Installing takes the id of an app and writes a drive_items row that points to it.
 * The other two routes take the id of that row, and share one check of the row and of the
 * membership. A launch answers with a token bound to space and row, which the host of the
 * installed app verifies.
 */
import { randomUUID } from "node:crypto";
import { Hono } from "hono";
import { z } from "zod";
import { driveSortKey } from "#shared/sync/drive-item-paths.ts";
import { readStored } from "#shared/types/app-definition.ts";
import { requireIdentity } from "../auth/require-identity.ts";
import { isAccount } from "../connections/is-account.ts";
import type { ServiceEnv } from "../env.ts";
import type { ServiceParts } from "../parts.ts";
import { Refusal, readBody } from "../refusal.ts";
import { appIcon } from "./app-icon.ts";
import { installedAppUrl, launchAudience } from "./installed-app-host.ts";

const ofSpace = z.object({ spaceId: z.string() });

const identitySeconds = 3600;

/** What spaces do with the apps of the catalogue. Accounts of connectors have routes of their own. */
export function catalogRoutes(parts: ServiceParts): Hono<ServiceEnv> {
  const { clock, database, driveItems, rows, settings, spaces, tokens } = parts;
  const identified = requireIdentity(tokens);
  const routes = new Hono<ServiceEnv>();

  routes.get("/app-icons/:id", (c) => {
    const icon = appIcon(c.req.param("id"));
    // Both answers carry this, so the lack of a picture is cached for an hour as well.
    const headers = { "Cache-Control": "max-age=3600" };
    // Clients ask for each app, and draw a letter for one without a picture. That is no error.
    if (!icon) return c.body(null, 204, headers);
    return c.body(icon, 200, { ...headers, "Content-Type": "image/svg+xml" });
  });

  routes.post("/apps/:appId/install", identified, async (c) => {
    const { spaceId } = await readBody(c, ofSpace);
    const userId = c.get("identity");
    if (!spaces.hasMember(spaceId, userId)) throw new Refusal(404, "There is no such space.");
    const app = rows.read("apps", c.req.param("appId"));
    // A listed app is open to every space, an unlisted one just to the space that owns it.
    // Elsewhere it gets the same 404 as an unknown id.
    const isOffered = app?.is_listed_in_store === 1 || app?.space_id === spaceId;
    if (!app || !isOffered) throw new Refusal(404, "This app is not in the catalogue.");
    const title = app.title || app.slug || "";
    if (readStored(app.source)?.type === "system") {
      throw new Refusal(409, `${title} is connected by an account, not installed.`);
    }
    if (app.availability === "coming_soon") {
      throw new Refusal(409, `${title} can't be installed yet.`);
    }
    // A second install finds the row and answers like the first, without writing. Rows marked as
    // deleted don't count, so the app can be installed again.
    const sql =
      "SELECT 1 FROM drive_items WHERE space_id = ? AND app_id = ? AND deleted_at IS NULL";
    if (database.all(sql, [spaceId, app.id]).length > 0) return c.json({});
    // A slash would read as a folder, so "A/B" is filed as "A-B", directly at the top.
    const path = title.replaceAll("/", "-");
    const now = clock.now();
    driveItems.write(null, {
      id: randomUUID(),
      space_id: spaceId,
      type: "app",
      name: title,
      path,
      parent_path: "",
      sort_key: driveSortKey("app", path),
      app_id: app.id,
      app_managed: 1,
      app_installation_state: "installed",
      created_by: userId,
      created_at: now,
      updated_at: now,
    });
    return c.json({});
  });

  // A missing row, an account and a space without this user end in one refusal, so a stranger sees
  // the same answer whether or not the id exists.
  const installedApp = (itemId: string, userId: string) => {
    const item = rows.read("drive_items", itemId);
    const isThere = item?.type === "app" && item.deleted_at === null && !isAccount(item);
    if (isThere && spaces.hasMember(item.space_id, userId)) return item;
    throw new Refusal(404, "This app is no longer installed.");
  };

  routes.post("/apps/:itemId/uninstall", identified, (c) => {
    const item = installedApp(c.req.param("itemId"), c.get("identity"));
    const app = rows.read("apps", item.app_id);
    // An item whose app has no row is refused like an app of the space itself.
    if (!app || app.space_id === item.space_id) {
      throw new Refusal(409, "This app belongs to the space, and can only be deleted.");
    }
    driveItems.remove(item);
    return c.json({});
  });

  routes.post("/apps/:itemId/launch-identity", identified, async (c) => {
    const { spaceId } = await readBody(c, ofSpace);
    const userId = c.get("identity");
    const item = installedApp(c.req.param("itemId"), userId);
    if (item.space_id !== spaceId) throw new Refusal(404, "This app is in another space.");
    // The host of the app builds the audience from its own row, so both sides have to use
    // launchAudience.
    const token = await tokens.signFor(userId, launchAudience(spaceId, item.id), identitySeconds);
    const app = rows.read("apps", item.app_id);
    // For an app that the space owns, the client gets the token but no url.
    const isFromCatalog = app !== null && app.space_id !== spaceId;
    const url = isFromCatalog ? installedAppUrl(item.id, settings.url) : null;
    return c.json({ token, expiresIn: identitySeconds, url });
  });

  return routes;
}
