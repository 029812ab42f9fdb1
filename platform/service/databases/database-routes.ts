import { Hono } from "hono";
import { html } from "hono/html";
import { z } from "zod";
import { answerOnce } from "../answer-once.ts";
import type { ServiceEnv } from "../env.ts";
import type { ServiceParts } from "../parts.ts";
import { plainPage } from "../plain-page.ts";
import { readBody } from "../refusal.ts";
import { requireMember, requirePerson } from "../spaces/require-member.ts";

const name = z.string().trim().min(1);
const nameless = "A database needs a name.";

/** How members make databases for their space, and reach them. */
export function databaseRoutes(parts: ServiceParts): Hono<ServiceEnv> {
  const { databases } = parts;
  return new Hono<ServiceEnv>()
    .use("/:spaceId/databases/*", requireMember(parts), requirePerson(parts))
    .post("/:spaceId/databases", answerOnce(parts.clock), async (c) => {
      const body = await readBody(c, z.object({ name }), nameless);
      return c.json({ id: await databases.create(c.req.param("spaceId"), body.name) });
    })
    .patch("/:spaceId/databases/:id", async (c) => {
      const { newName } = await readBody(c, z.object({ newName: name }), nameless);
      databases.rename(c.req.param("spaceId"), c.req.param("id"), newName);
      return c.json({});
    })
    .delete("/:spaceId/databases/:id", (c) => {
      databases.delete(c.req.param("spaceId"), c.req.param("id"));
      return c.json({});
    })
    .patch("/:spaceId/databases/:id/restore", (c) => {
      databases.restore(c.req.param("spaceId"), c.req.param("id"));
      return c.json({});
    })
    .on(
      "POST",
      ["enable", "retry"].map((step) => `/:spaceId/databases/:id/sync/${step}`),
      (c) => {
        databases.enableSync(c.req.param("spaceId") ?? "", c.req.param("id") ?? "");
        return c.json({});
      },
    )
    .post("/:spaceId/databases/:id/sync/disable", (c) => {
      databases.disableSync(c.req.param("spaceId"), c.req.param("id"));
      return c.json({});
    })
    .post("/:spaceId/databases/:id/credentials/regenerate", async (c) => {
      c.header("Cache-Control", "no-store");
      return c.json(await databases.regenerate(c.req.param("spaceId"), c.req.param("id")));
    });
}

/** Stands where the changes of a database would come from. */
export function databaseChangesPage(): Hono<ServiceEnv> {
  const text = "This service sends no changes of databases. Ask the database itself.";
  return new Hono<ServiceEnv>().get("/:id", (c) =>
    c.html(plainPage("Realtime sync", html`<p>${text}</p>`)),
  );
}
