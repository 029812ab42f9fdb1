import { Hono } from "hono";
import { z } from "zod";
import { nodeProgram } from "#shared/device/node-program.ts";
import type { ServiceEnv } from "../../env.ts";
import { refuseForeigners } from "../../origins.ts";
import type { ServiceParts } from "../../parts.ts";
import { Refusal, readBody } from "../../refusal.ts";
import { withinReach } from "../reach.ts";

const installation = z.object({ token: z.string() });

/** What the command on a computer's card asks for. */
export function installRoutes(parts: ServiceParts): Hono<ServiceEnv> {
  const { computerScript, remoteComputers, settings } = parts;
  const routes = new Hono<ServiceEnv>();
  routes.use(refuseForeigners, withinReach(settings.computers));
  return routes
    .get("/", (c) => {
      if (!computerScript) throw new Refusal(503, "This service has no program for computers.");
      const program = [nodeProgram(), computerScript, "--link", settings.url].map(quoted);
      return c.text(`exec ${program.join(" ")} "$@"\n`);
    })
    .post("/", async (c) => {
      const { token } = await readBody(c, installation);
      return c.json(await remoteComputers.link(token));
    });
}

/** As one word for a shell. */
function quoted(text: string): string {
  return `'${text.replaceAll("'", `'\\''`)}'`;
}
