import { isUtf8 } from "node:buffer";
import { type Context, Hono } from "hono";
import { getMimeType, mimes } from "hono/utils/mime";
import { bearerOf } from "../auth/require-identity.ts";
import type { ServiceEnv } from "../env.ts";
import type { ServiceParts } from "../parts.ts";
import { Refusal } from "../refusal.ts";
import { requireMember } from "../spaces/require-member.ts";
import { type StoredFile, serveStoredFile } from "../stored-file.ts";
import { ThreadFiles } from "../thread-files/thread-files.ts";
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

  return new Hono<ServiceEnv>().get(
    "/:spaceId/fs/:containerId/:path{.+}",
    requireMember(parts, tokenOf),
    (c) => {
      const { spaceId, containerId, path } = c.req.param();
      const place = placeInContainer(spaceId, containerId, path);
      const file = place && fileAt(place);
      if (!file) throw new Refusal(404, "There is no such file.");
      c.header("Cache-Control", "no-store");
      return serveStoredFile(c, file);
    },
  );
}

function mimeTypeOf(path: string, content: Bytes): string {
  return getMimeType(path, mimeTypes) ?? (isUtf8(content) ? plainText : "application/octet-stream");
}
