import { type Context, Hono } from "hono";
import { z } from "zod";
import { requireIdentity } from "../auth/require-identity.ts";
import { refuseOutsiders, withinReach } from "../computers/reach.ts";
import { computerIsOffline, wakeOrRefuse } from "../computers/refusals.ts";
import type { ServiceEnv } from "../env.ts";
import type { ServiceParts } from "../parts.ts";
import { Refusal } from "../refusal.ts";
import { requireMember } from "../spaces/require-member.ts";
import { type AppComponent, isTriggered } from "./app-config.ts";
import { findApp, type KnownApp } from "./known-app.ts";
import { linesFrom, logResponse } from "./log-response.ts";
import { appNotFound, memberApp } from "./member-app.ts";
import { hostNameOf, previewTokenSeconds } from "./preview-host.ts";

const runsQuery = z.coerce.number().int().min(1).max(100).catch(10);

/** Starts the preview of an app, and wakes its computer for that. */
export function appStartRoute(parts: ServiceParts): Hono<ServiceEnv> {
  const { appConfigs, appPreviews, settings } = parts;
  const member = requireMember(parts, undefined, appNotFound);
  const reach = withinReach(settings.computers);
  return new Hono<ServiceEnv>().post("/:spaceId/apps/:itemId/start", member, reach, async (c) => {
    const { spaceId, itemId } = c.req.param();
    const app = findApp(parts, itemId);
    if (app?.spaceId !== spaceId) throw new Refusal(404, appNotFound);
    await wakeOrRefuse(parts, spaceId, app.computerId ?? "");
    // The files may have changed a moment ago.
    await appConfigs.read(itemId);
    appPreviews.run(app, findApp(parts, itemId)?.components ?? []);
    return c.json({});
  });
}

/** What members do with the apps of their spaces. */
export function appRoutes(parts: ServiceParts): Hono<ServiceEnv> {
  const { appConfigs, appPreviews, appRuns, connectedComputers, releasedApps, settings, tokens } =
    parts;
  const appOf = (c: Context<ServiceEnv>) => memberApp(parts, c);
  const routes = new Hono<ServiceEnv>().basePath("/:itemId");
  routes.use(requireIdentity(tokens));

  routes.post("/components/:name/preview-access", async (c) => {
    const name = hostNameOf(appOf(c).id, c.req.param("name"));
    if (!name) throw new Refusal(400, "The name of this part has no letter that a host can have.");
    return c.json({ token: await tokens.signFor(c.get("identity"), name, previewTokenSeconds) });
  });

  routes.post("/sync-config", async (c) => {
    const app = appOf(c);
    await refuseOutsiders(settings.computers, c);
    return c.json(await appConfigs.read(app.id));
  });

  routes.get("/logs/:sourceId", (c) => {
    const app = appOf(c);
    const { sourceId } = c.req.param();
    const isOfApp = ["app_runtimes", "process_runs"].some((table) => {
      const sql = `SELECT 1 FROM ${table} WHERE id = ? AND drive_item_id = ?`;
      return parts.database.all(sql, [sourceId, app.id]).length > 0;
    });
    if (!isOfApp) throw new Refusal(404, "There is no such log.");
    const written = appRuns.linesOf(sourceId);
    if (written) return logResponse(c, () => [written]);
    const follow = c.req.query("follow") === "true";
    const released = releasedApps.findLog(sourceId);
    const line = released?.line ?? connectedComputers.find(app.computerId ?? "");
    if (!line) throw new Refusal(503, computerIsOffline);
    const asked = { sourceId: released?.sourceId ?? sourceId, follow };
    return logResponse(
      c,
      (signal) => linesFrom(line, asked, signal),
      (end) => parts.spaces.onLoss(app.spaceId, c.get("identity"), end),
    );
  });

  routes.get("/process/runs", (c) => {
    const app = appOf(c);
    const limit = runsQuery.parse(c.req.query("limit"));
    const runs = appRuns.list(app.id, limit, c.req.query("process") ?? null);
    return c.json({ ok: true, runs });
  });

  routes.post("/process/run", async (c) => {
    const app = appOf(c);
    await refuseOutsiders(settings.computers, c);
    const row = appPreviews.find(app.id, firstProcess(app, isTriggered));
    const line = connectedComputers.find(row?.computer_id);
    if (row?.observed_state !== "running" || !line) {
      throw new Refusal(409, "Start the draft preview first.");
    }
    await line.call("apps.run", { componentId: row.id });
    return c.json({ ok: true });
  });

  const actions: Record<string, (app: KnownApp, process: AppComponent) => void> = {
    "/process/enable": (app, process) => appPreviews.run(app, [process]),
    "/process/disable": (app, process) => appPreviews.stop(app, [process]),
    "/component/start": (app, process) => appPreviews.run(app, [process]),
    "/component/stop": (app, process) => appPreviews.stop(app, [process]),
    "/component/restart": (app, process) => appPreviews.restart(app, [process]),
  };
  for (const [path, act] of Object.entries(actions)) {
    routes.post(path, async (c) => {
      const app = appOf(c);
      await refuseOutsiders(settings.computers, c);
      act(app, firstProcess(app));
      return c.json({ ok: true });
    });
  }
  return routes;
}

function firstProcess(
  { components }: KnownApp,
  isMeant: (process: AppComponent) => boolean = () => true,
): AppComponent {
  const found = components.find((component) => component.type === "process" && isMeant(component));
  if (found) return found;
  throw new Refusal(404, "This app has no such process.");
}
