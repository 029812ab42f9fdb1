import { type Context, Hono } from "hono";
import { z } from "zod";
import { parseFsCursor } from "#shared/sync/fs-entry.ts";
import { containerNotFound } from "#shared/types/failure-codes.ts";
import { bearerOf } from "../auth/require-identity.ts";
import { askedDeviceFolder, requireDevice } from "../computers/device-access.ts";
import type { ServiceEnv } from "../env.ts";
import type { ServiceParts } from "../parts.ts";
import { Refusal, readBody } from "../refusal.ts";
import { refuseSkillsToComputers } from "../skills/refuse-skills.ts";
import { requireMember } from "../spaces/require-member.ts";
import { untrustedFileHeaders } from "../stored-file.ts";
import { openSpaceFile, writeSpaceText } from "./files-and-uploads.ts";
import { serveFile } from "./serve-file.ts";
import { searchSpace } from "./space-search.ts";

const count = z.coerce.number().int();

const directoryQuery = z.object({ containerId: z.string(), path: z.string().default("") });

const pageQuery = directoryQuery.extend({
  limit: count.positive().optional(),
  after: z
    .string()
    .regex(/^[df]:./s, "is no cursor")
    .transform(parseFsCursor)
    .optional(),
});

const treeQuery = directoryQuery.extend({
  budget: count.nonnegative().default(5000),
  minDepth: count.positive().default(2),
});

const maxFoundLines = 500;

const textFile = z.object({
  path: z.string(),
  content: z.string(),
  replaces: z.string().nullish(),
});

/** A player or a picture can send no header. */
const tokenOf = (c: Context) => bearerOf(c) || (c.req.query("token") ?? "");

/** The files in the containers of a space, for its members. */
export function fileRoutes(parts: ServiceParts): Hono<ServiceEnv> {
  const { deviceFolders, files } = parts;
  const member = requireMember(parts);
  const routes = new Hono<ServiceEnv>().basePath("/:spaceId");

  routes.get("/fs", member, async (c) => {
    const { containerId, path, ...page } = readQuery(c, pageQuery);
    const folder = await askedDeviceFolder(parts, c, containerId);
    if (folder) return c.json(await deviceFolders.list(folder, path, page));
    return c.json(await files.list(c.req.param("spaceId"), containerId, path, page));
  });

  routes.get("/fs/tree", member, async (c) => {
    const { containerId, path, ...size } = readQuery(c, treeQuery);
    const folder = await askedDeviceFolder(parts, c, containerId);
    if (folder) return c.json(await deviceFolders.listTree(folder, path, size));
    return c.json(await files.listTree(c.req.param("spaceId"), containerId, path, size));
  });

  routes.get("/fs/search", member, async (c) => {
    const { query, mode, maxResults = "500" } = c.req.query();
    if (mode !== "content") throw new Refusal(400, "Only the content of files can be searched.");
    if (!query) throw new Refusal(400, "There is no text to search for.");
    if (!/^[1-9]\d*$/.test(maxResults)) throw new Refusal(400, "maxResults is no count.");
    const { signal } = c.req.raw;
    const search = { query, limit: Math.min(Number(maxResults), maxFoundLines), signal };
    const mayReach = (computerId: string) => requireDevice(parts, c, computerId);
    return c.json(await searchSpace(parts, c.req.param("spaceId"), search, mayReach));
  });

  const reader = requireMember(parts, tokenOf, containerNotFound);
  routes.get("/fs/:containerId/:path{[^]+}", reader, async (c) => {
    const { spaceId, containerId, path } = c.req.param();
    await askedDeviceFolder(parts, c, containerId);
    // What changes from now on is told, or the reader would keep what it gets here.
    files.follow(spaceId, containerId, path).catch(() => {});
    const file = await openSpaceFile(parts, { spaceId, containerId, path });
    return serveFile(c, file, untrustedFileHeaders(file.mimeType));
  });

  return routes.post("/containers/:containerId/write", member, async (c) => {
    const { path, content, replaces } = await readBody(c, textFile);
    const { spaceId, containerId } = c.req.param();
    await askedDeviceFolder(parts, c, containerId);
    refuseSkillsToComputers(parts, c, () => [{ containerId, path }]);
    await writeSpaceText(parts, { spaceId, containerId, path }, content, replaces);
    return c.json({ ok: true });
  });
}

function readQuery<Query>(c: Context, shape: z.ZodType<Query>): Query {
  const query = shape.safeParse(c.req.query());
  if (!query.success) throw new Refusal(400, z.prettifyError(query.error));
  return query.data;
}
