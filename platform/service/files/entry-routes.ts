import { Hono } from "hono";
import { z } from "zod";
import type { RefusalsReply, TrashedFilesReply } from "#shared/types/trashed-files.ts";
import type { ServiceEnv } from "../env.ts";
import type { ServiceParts } from "../parts.ts";
import { Refusal, readBody } from "../refusal.ts";
import { requireMember } from "../spaces/require-member.ts";

const entry = z.object({ containerId: z.string(), path: z.string() });
const newEntry = entry.extend({ type: z.enum(["file", "dir"]) });
const trashed = z.object({ ids: z.array(z.string()) });
const rename = z.object({ containerId: z.string(), oldPath: z.string(), newPath: z.string() });

/** What members do with the files and folders of a container. Each answers where the entry lies now. */
export function entryRoutes(parts: ServiceParts): Hono<ServiceEnv> {
  const { database, entries } = parts;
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

  routes.post("/restore", member, async (c) => {
    const { spaceId } = c.req.param();
    const asked = await readBody(c, z.union([trashed, entry]));
    if (!("ids" in asked)) return c.json({ path: entries.restore({ spaceId, ...asked }) });
    const restore = (id: string) => entries.restoreById(spaceId, id);
    return c.json(database.transaction(() => eachByItself(asked.ids, restore)));
  });

  routes.get("/trash", member, (c) => {
    const files = entries.trashedIn(c.req.param("spaceId"));
    return c.json({ files } satisfies TrashedFilesReply);
  });

  return routes.post("/purge", member, async (c) => {
    const { ids } = await readBody(c, trashed);
    entries.removeForGood(c.req.param("spaceId"), ids);
    return c.json({});
  });
}

/** What is refused keeps nothing else back. */
function eachByItself(ids: readonly string[], change: (id: string) => unknown): RefusalsReply {
  const refused: RefusalsReply["refused"] = [];
  for (const id of ids) {
    try {
      change(id);
    } catch (error) {
      if (!(error instanceof Refusal)) throw error;
      refused.push([id, error.message]);
    }
  }
  return { refused };
}
