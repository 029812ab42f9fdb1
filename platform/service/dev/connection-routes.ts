import { Hono } from "hono";
import { z } from "zod";
import { isAccount } from "../connections/is-account.ts";
import type { ServiceEnv } from "../env.ts";
import type { ServiceParts } from "../parts.ts";
import { Refusal, readBody } from "../refusal.ts";

const accountState = z.object({
  installationId: z.string(),
  state: z.enum(["installing", "installed", "reconnect_required", "disconnecting", "failed"]),
  error: z.object({ code: z.string(), message: z.string() }).optional(),
});

/** Lets a connected account stand as if its provider had changed something. */
export function connectionStateRoute({ clock, rows }: ServiceParts): Hono<ServiceEnv> {
  return new Hono<ServiceEnv>().post("/connections", async (c) => {
    const { installationId, state, error } = await readBody(c, accountState);
    const account = rows.read("drive_items", installationId);
    if (!account || !isAccount(account)) throw new Refusal(404, "There is no such account.");
    rows.write("drive_items", installationId, {
      app_installation_state: state,
      app_installation_error: error ? JSON.stringify({ retryable: true, ...error }) : null,
      updated_at: clock.now(),
    });
    return c.json({ ok: true });
  });
}
