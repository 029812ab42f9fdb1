import { Hono } from "hono";
import { z } from "zod";
import { requireIdentity } from "../../auth/require-identity.ts";
import { refuseOutsiders } from "../../computers/reach.ts";
import type { ServiceEnv } from "../../env.ts";
import { clearFolder } from "../../files/clear-folder.ts";
import { appRepository } from "../../git/code-host/code-host.ts";
import type { ServiceParts } from "../../parts.ts";
import { Refusal, readBody } from "../../refusal.ts";
import type { KnownApp } from "../known-app.ts";
import { logResponse } from "../log-response.ts";
import { memberApp } from "../member-app.ts";
import { entranceAudience } from "./app-host.ts";
import { linesOf } from "./release-log.ts";

const deployRequest = z.object({
  fromJobId: z.string().optional(),
  publishedCommitHash: z
    .string()
    .regex(/^[\da-f]{40,64}$/, "This is no commit.")
    .optional(),
});

/** Till a browser has opened the address. */
const entranceSeconds = 60;

/** How members bring their apps to users. */
export function releaseRoutes(parts: ServiceParts): Hono<ServiceEnv> {
  const { appDomains, checkouts, codeHost, driveItems, publishedApps } = parts;
  const { releasedApps, releases, rows, settings, tokens } = parts;
  const routes = new Hono<ServiceEnv>().basePath("/:itemId");
  routes.use(requireIdentity(tokens));

  const jobOf = (app: KnownApp, jobId: string) => {
    const job = rows.read("deploy_jobs", jobId);
    if (job?.drive_item_id === app.id) return job;
    throw new Refusal(404, "There is no such release.");
  };

  routes.post("/publish", async (c) => {
    const app = memberApp(parts, c);
    await refuseOutsiders(settings.computers, c);
    const answer = { ok: true, targetAppId: app.id };
    const address = { spaceId: app.spaceId, itemId: app.id, userId: "" };
    // The row may be behind by a moment.
    await checkouts.keepCommits(address).catch(() => {});
    const open = releases.openOf(app.id);
    if (open) return c.json({ ...answer, deployQueued: true, deployJobId: open });
    const item = rows.read("drive_items", app.id);
    if (!item?.commit_hash) {
      return c.json({ ok: false, deployError: "Save this app before you publish it." });
    }
    const commit = item.commit_hash;
    publishedApps.publish(app, commit);
    const deployJobId = releases.begin(app, commit, c.get("identity"));
    return c.json({ ...answer, deployQueued: true, deployJobId });
  });

  routes.post("/deploy", async (c) => {
    const app = memberApp(parts, c);
    await refuseOutsiders(settings.computers, c);
    const { fromJobId, publishedCommitHash } = await readBody(c, deployRequest);
    const published = rows.read("apps", publishedApps.reach(app.id).id);
    const commit =
      publishedCommitHash ?? (fromJobId ? jobOf(app, fromJobId) : published)?.published_commit_hash;
    const deployJobId =
      releases.openOf(app.id) ?? releases.begin(app, String(commit), c.get("identity"));
    return c.json({ ok: true, deployQueued: true, deployJobId });
  });

  routes.post("/entrance", async (c) => {
    const { itemId } = publishedApps.reach(memberApp(parts, c).id);
    const audience = entranceAudience(itemId);
    return c.json({ token: await tokens.signFor(c.get("identity"), audience, entranceSeconds) });
  });

  routes.patch("/visibility", async (c) => {
    const { id } = memberApp(parts, c);
    const { isPublic } = await readBody(c, z.object({ isPublic: z.boolean() }));
    publishedApps.setPublic(id, isPublic);
    return c.json({});
  });

  routes.patch("/slug", async (c) => {
    const { id } = memberApp(parts, c);
    const { slug } = await readBody(c, z.object({ slug: z.string() }));
    publishedApps.setSlug(id, slug);
    return c.json({ slug });
  });

  routes.post("/production-lifecycle", async (c) => {
    const app = publishedApps.reach(memberApp(parts, c).id);
    await refuseOutsiders(settings.computers, c);
    const { action } = await readBody(c, z.object({ action: z.enum(["pause", "resume"]) }));
    await releasedApps.setPaused(app, action === "pause");
    return c.json({});
  });

  routes.get("/check-deploy", async (c) => {
    const app = publishedApps.find(memberApp(parts, c).id);
    const page = app && (await releasedApps.page(app, "/").catch(() => null));
    return c.json({ reachable: page?.status === 200 });
  });

  routes.post("/domain", async (c) => {
    const app = publishedApps.reach(memberApp(parts, c).id);
    const { hostname } = await readBody(c, z.object({ hostname: z.string() }));
    return c.json(appDomains.add(app, hostname));
  });

  routes.post("/domain/check", (c) => {
    return c.json(appDomains.check(publishedApps.reach(memberApp(parts, c).id)));
  });

  routes.delete("/domain", (c) => {
    appDomains.remove(publishedApps.reach(memberApp(parts, c).id));
    return c.json({});
  });

  routes.post("/delete", async (c) => {
    const { folder, id } = memberApp(parts, c);
    await codeHost.remove(appRepository(id));
    const item = rows.read("drive_items", id);
    // All that runs of it follows.
    if (item) driveItems.remove(item);
    if (folder) await clearFolder(folder);
    return c.json({});
  });

  routes.get("/deploy-jobs/:jobId/logs", (c) => {
    const { jobId } = c.req.param();
    const app = memberApp(parts, c);
    const job = jobOf(app, jobId);
    const log = releases.logOf(jobId);
    if (log) {
      return logResponse(
        c,
        (signal) => log.follow(signal),
        (end) => parts.spaces.onLoss(app.spaceId, c.get("identity"), end),
      );
    }
    const time = Number(job.finished_at ?? job.created_at);
    const written = job.logs ? linesOf(job.logs, time) : [];
    const failed = job.error ? linesOf(job.error, time, "stderr") : [];
    return logResponse(c, () => [[...written, ...failed]]);
  });

  return routes;
}
