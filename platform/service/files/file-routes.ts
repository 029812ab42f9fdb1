import { isUtf8 } from "node:buffer";
import { type Context, Hono } from "hono";
import { getMimeType, mimes } from "hono/utils/mime";
import type { ContentSearchReply } from "#shared/types/content-search.ts";
import { bearerOf } from "../auth/require-identity.ts";
import type { ServiceEnv } from "../env.ts";
import type { ServiceParts } from "../parts.ts";
import { Refusal } from "../refusal.ts";
import { requireMember } from "../spaces/require-member.ts";
import { type StoredFile, serveStoredFile } from "../stored-file.ts";
import { ThreadFiles } from "../thread-files/thread-files.ts";
import { searchContents } from "./content-search.ts";
import { type Bytes, type FilePlace, placeInContainer } from "./space-files.ts";

const plainText = "text/plain; charset=utf-8";

/** An agent's ".ts" is source code, not a video. */
const mimeTypes = {
  ...mimes,
  md: "text/markdown; charset=utf-8",
  ts: plainText,
  wav: "audio/wav",
};

/** A player or a picture can send no header. */
const tokenOf = (c: Context) => bearerOf(c) || (c.req.query("token") ?? "");

/** The files in the containers of a space, for its members. */
export function fileRoutes(parts: ServiceParts): Hono<ServiceEnv> {
  const uploads = new ThreadFiles(parts.database, parts.clock);

  const fileAt = (place: FilePlace): StoredFile | null => {
    const { spaceId, containerId, path } = place;
    const content = parts.files.read(place);
    if (content) return { mimeType: mimeTypeOf(path, content), content };
    return containerId === spaceId ? uploads.read(spaceId, path) : null;
  };

  const routes = new Hono<ServiceEnv>();
  routes.get("/:spaceId/fs/search", requireMember(parts), (c) => {
    const { query, mode, maxResults = "500" } = c.req.query();
    if (mode !== "content") throw new Refusal(400, "Only the content of files can be searched.");
    if (!query) throw new Refusal(400, "There is no text to search for.");
    if (!/^[1-9]\d*$/.test(maxResults)) throw new Refusal(400, "maxResults is no count.");
    const files = parts.files.inContainers(c.req.param("spaceId"));
    const contentMatches = searchContents(files, query, Number(maxResults));
    return c.json({ contentMatches } satisfies ContentSearchReply);
  });
  return routes.get("/:spaceId/fs/:containerId/:path{.+}", requireMember(parts, tokenOf), (c) => {
    const { spaceId, containerId, path } = c.req.param();
    const place = placeInContainer(spaceId, containerId, path);
    const file = place && fileAt(place);
    if (!file) throw new Refusal(404, "There is no such file.");
    c.header("Cache-Control", "no-store");
    return serveStoredFile(c, file);
  });
}

function mimeTypeOf(path: string, content: Bytes): string {
  return getMimeType(path, mimeTypes) ?? (isUtf8(content) ? plainText : "application/octet-stream");
}
