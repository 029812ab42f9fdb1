import { Hono } from "hono";
import { z } from "zod";
import type {
  MovedEntryReply,
  RefusalsReply,
  TrashedFilesReply,
} from "#shared/types/file-changes.ts";
import { answerOnce } from "../answer-once.ts";
import { refuseOutsiders } from "../computers/reach.ts";
import type { ServiceEnv } from "../env.ts";
import type { ServiceParts } from "../parts.ts";
import { parseBody, readBody, refusedAmong } from "../refusal.ts";
import { requireMember } from "../spaces/require-member.ts";

const entry = z.object({ containerId: z.string(), path: z.string() });
const newEntry = entry.extend({ type: z.enum(["file", "dir"]) });
const uploadedFolder = entry.extend({ folder: z.string() });
const deletions = z.object({ containerId: z.string(), paths: z.array(z.string()) });
const trashed = z.object({ ids: z.array(z.string()) });
const restoration = entry.extend({ id: z.string().optional() });
const renames = z.object({
  containerId: z.string(),
  moves: z.array(z.tuple([z.string(), z.string()])),
});
const rename = z.object({ containerId: z.string(), oldPath: z.string(), newPath: z.string() });

/**
 * What members do with the files and folders of a container. A change of one answers where it lies now, a
 * change of many what was refused.
 */
export function entryRoutes(parts: ServiceParts): Hono<ServiceEnv> {
  const { containers, deviceFolders, entries, folderWatches, settings } = parts;
  const member = requireMember(parts);
  const once = answerOnce(parts.clock);
  const routes = new Hono<ServiceEnv>().basePath("/:spaceId/fs");
  const moveWithin = async (spaceId: string, containerId: string, from: string, to: string) => {
    const folder = deviceFolders.find(spaceId, containerId);
    const container = containers.find(spaceId, containerId);
    if (!folder || !container) {
      return entries.move({ spaceId, containerId, path: from }, { spaceId, containerId, path: to });
    }
    await deviceFolders.move(folder, from, to);
    folderWatches.tellMove({ container, path: from }, { container, path: to });
  };

  routes.post("/create", member, once, async (c) => {
    const asked = await readBody(c, z.union([uploadedFolder, newEntry]));
    const address = { ...c.req.param(), containerId: asked.containerId, path: asked.path };
    const folder = deviceFolders.find(address.spaceId, address.containerId);
    if (folder) await refuseOutsiders(settings.computers, c);
    if ("folder" in asked) {
      if (folder) await deviceFolders.ensureFolder(folder, asked.path, asked.folder);
      else entries.ensureFolder(address, asked.folder);
    } else if (folder) await deviceFolders.create(folder, asked.path, asked.type);
    else entries.create(address, asked.type);
    return c.json({ path: asked.path });
  });

  routes.post("/rename", member, once, async (c) => {
    const asked = await readBody(c, z.union([renames, rename]));
    const { spaceId } = c.req.param();
    if (deviceFolders.find(spaceId, asked.containerId)) {
      await refuseOutsiders(settings.computers, c);
    }
    const move = (from: string, to: string) => moveWithin(spaceId, asked.containerId, from, to);
    if (!("moves" in asked)) {
      await move(asked.oldPath, asked.newPath);
      return c.json({ path: asked.newPath });
    }
    const moves = new Map(asked.moves);
    const refused = await refusedAmong(moves.keys(), (from) => move(from, moves.get(from) ?? ""));
    return c.json({ refused } satisfies RefusalsReply);
  });

  routes.get("/moved", member, (c) => {
    const address = parseBody(entry, c.req.query());
    const isOnDevice = deviceFolders.find(c.req.param("spaceId"), address.containerId) !== null;
    if (isOnDevice) return c.json({ place: null } satisfies MovedEntryReply);
    const place = entries.findMoved({ ...c.req.param(), ...address });
    return c.json({ place } satisfies MovedEntryReply);
  });

  routes.post("/delete", member, once, async (c) => {
    const { spaceId } = c.req.param();
    const asked = await readBody(c, z.union([deletions, entry]));
    if ("paths" in asked)
      return c.json(await entries.deleteAll({ spaceId, ...asked }, asked.paths));
    return c.json({ path: asked.path, id: entries.delete({ spaceId, ...asked }) });
  });

  routes.post("/restore", member, once, async (c) => {
    const { spaceId } = c.req.param();
    const asked = await readBody(c, z.union([trashed, restoration]));
    if ("ids" in asked) return c.json(await entries.restoreAll(spaceId, asked.ids));
    const { id, ...place } = asked;
    return c.json({ path: entries.restore({ spaceId, ...place }, id) });
  });

  routes.get("/trash", member, (c) => {
    const files = entries.trashedIn(c.req.param("spaceId"));
    return c.json({ files } satisfies TrashedFilesReply);
  });

  return routes.post("/purge", member, once, async (c) => {
    const { ids } = await readBody(c, trashed);
    entries.removeForGood(c.req.param("spaceId"), ids);
    return c.json({});
  });
}
