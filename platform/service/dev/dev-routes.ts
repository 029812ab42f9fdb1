import { Hono, type MiddlewareHandler } from "hono";
import { z } from "zod";
import { deterministicUuid } from "#shared/sync/deterministic-uuid.ts";
import { testUserId } from "#shared/sync/test-user.ts";
import type { Tokens } from "../auth/tokens.ts";
import type { Clock } from "../contract.ts";
import type { Database } from "../database.ts";
import type { ServiceEnv } from "../env.ts";
import type { SyncedRows } from "../sync/synced-rows.ts";
import type { Faults } from "./faults.ts";

interface DevParts {
  clock: Clock;
  database: Database;
  faults: Faults;
  rows: SyncedRows;
  tokens: Tokens;
}

const faultRequest = z.object({
  method: z.string(),
  path: z.string(),
  status: z.int().min(200).max(599).optional(),
  delayMs: z.number().min(0).optional(),
  lose: z.boolean().optional(),
  times: z.int().min(0).optional(),
});

/** What only a service on one's own machine offers: test users and failures on demand. */
export function devRoutes({ clock, database, faults, rows, tokens }: DevParts): Hono<ServiceEnv> {
  const routes = new Hono<ServiceEnv>();
  routes.use(refuseForeigners);

  routes.get("/token", async (c) => {
    const name = c.req.query("user") || "anna";
    const userId = testUserId(name);
    const spaceId = deterministicUuid("test-space", name);
    database.transaction(() => {
      // Who has left the space stays outside.
      if (rows.hasKnown("spaces", spaceId)) return;
      const times = { created_at: clock.now(), updated_at: clock.now() };
      rows.write("spaces", spaceId, { name, identifier: name, ...times });
      const membership = { space_id: spaceId, user_id: userId, role: "admin", ...times };
      rows.write("user_space_memberships", deterministicUuid(spaceId, userId), membership);
    });
    return c.json({ token: await tokens.sign(userId), userId, spaceId });
  });

  routes.post("/faults", async (c) => {
    const fault = faultRequest.safeParse(await c.req.json().catch(() => null));
    if (!fault.success) return c.json({ error: z.prettifyError(fault.error) }, 400);
    faults.set(fault.data);
    return c.json({ ok: true });
  });

  return routes;
}

/**
 * Other web sites can reach this machine too: by a name of their own that leads to it, or by requests
 * from their pages. Neither gets an answer.
 */
const refuseForeigners: MiddlewareHandler<ServiceEnv> = async (c, next) => {
  const host = c.req.header("Host") ?? "";
  const origin = c.req.header("Origin");
  const isLocal = /^(localhost|127\.0\.0\.1|\[::1\])(:\d+)?$/.test(host);
  if (isLocal && (!origin || origin === `http://${host}`)) return next();
  return c.json({ error: "This is for pages of this machine only." }, 403);
};
