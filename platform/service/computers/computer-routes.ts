import { Hono } from "hono";
import { z } from "zod";
import type { ServiceEnv } from "../env.ts";
import type { ServiceParts } from "../parts.ts";
import { readBody } from "../refusal.ts";
import { requireMember } from "../spaces/require-member.ts";
import { deviceDescription } from "./devices.ts";
import { refuseOutOfReach } from "./refusals.ts";

const registration = deviceDescription.extend({ machineToken: z.string().optional() });

const diagnostic = z.object({
  trigger: z.string(),
  observedAt: z.number(),
  payload: z.unknown().optional(),
});

const maxLoggedSigns = 4_000;

/** How devices join a space, and what they tell when something is wrong with them. */
export function computerRoutes(parts: ServiceParts): Hono<ServiceEnv> {
  const { clock, devices, machineTokens } = parts;
  const member = requireMember(parts);

  return new Hono<ServiceEnv>()
    .basePath("/:spaceId/computers")
    .post("/register", member, async (c) => {
      const { machineToken: given = "", ...device } = await readBody(c, registration);
      const provenId = await machineTokens.verify(given);
      const { spaceId } = c.req.param();
      const id = devices.register(spaceId, c.get("identity"), device, provenId);
      const isRemoved = devices.isRemoved(spaceId, id);
      if (devices.isDisconnected(id)) return c.json({ id, isRemoved });
      const machineToken = provenId === id ? given : await machineTokens.sign(id);
      return c.json({ id, machineToken, ...(isRemoved && { isRemoved }) });
    })
    .post("/:computerId/diagnostics", member, async (c) => {
      const { spaceId, computerId } = c.req.param();
      const { trigger, payload } = await readBody(c, diagnostic);
      refuseOutOfReach(parts, spaceId, computerId);
      const time = new Date(clock.now()).toISOString();
      console.error(
        `${time} computer ${computerId}: ${JSON.stringify(trigger)} ${logged(payload)}`,
      );
      return c.json({});
    });
}

/** On one line, and without what opens anything. */
function logged(payload: unknown): string {
  const isSecret = (name: string, value: unknown) =>
    typeof value === "string" && /token|password|secret/i.test(name);
  const text = JSON.stringify(payload, (name, value) => (isSecret(name, value) ? "…" : value));
  return (text ?? "").replace(/\beyJ[\w-]+\.[\w-]+\.[\w-]+/g, "…").slice(0, maxLoggedSigns);
}
