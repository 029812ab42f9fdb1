import { Hono } from "hono";
import { z } from "zod";
import type { ServiceEnv } from "../env.ts";
import type { ServiceParts } from "../parts.ts";
import { readBody } from "../refusal.ts";
import { requireMember } from "../spaces/require-member.ts";

const entry = z.object({ containerId: z.string(), path: z.string() });
const newEntry = entry.extend({ type: z.enum(["file", "dir"]) });
const rename = z.object({ containerId: z.string(), oldPath: z.string(), newPath: z.string() });

/** What members do with the files and folders of a container. Each answers where the entry lies now. */
export function entryRoutes(parts: ServiceParts): Hono<ServiceEnv> {
  const { entries } = parts;
  const member = requireMember(parts);
  const routes = new Hono<ServiceEnv>().basePath("/:spaceId/fs");

  routes.post("/create", member, async (c) => {
    const { type, ...address } = await readBody(c, newEntry);
    entries.create({ ...c.req.param(), ...address }, type);
    return c.json({ path: address.path });
  });

  routes.post("/rename", member, async (c) => {
    const { containerId, oldPath, newPath } = await readBody(c, rename);
    const container = { ...c.req.param(), containerId };
    entries.move({ ...container, path: oldPath }, { ...container, path: newPath });
    return c.json({ path: newPath });
  });

  routes.post("/delete", member, async (c) => {
    const address = await readBody(c, entry);
    entries.delete({ ...c.req.param(), ...address });
    return c.json({ path: address.path });
  });

  return routes.post("/restore", member, async (c) => {
    const address = await readBody(c, entry);
    return c.json({ path: entries.restore({ ...c.req.param(), ...address }) });
  });
}
