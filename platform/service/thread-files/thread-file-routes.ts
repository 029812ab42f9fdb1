import { type Context, Hono } from "hono";
import { z } from "zod";
import type { TimerClock } from "../contract.ts";
import type { ServiceEnv } from "../env.ts";
import type { ServiceParts } from "../parts.ts";
import { Refusal, readBody, readFilePart } from "../refusal.ts";
import { requireMember } from "../spaces/require-member.ts";
import { serveStoredFile, toStoredFile } from "../stored-file.ts";
import { ThreadFiles } from "./thread-files.ts";

const slowUploadMs = 3_000;

const base64Upload = z.object({
  fileName: z.string().min(1),
  mimeType: z.string().optional(),
  base64: z.base64(),
});

/** Uploads and downloads of a space's members. */
export function threadFileRoutes(parts: ServiceParts): Hono<ServiceEnv> {
  const files = new ThreadFiles(parts.database, parts.clock);
  const playFault = faultsByName(parts.clock);
  const member = requireMember(parts);

  const upload = async (c: Context, spaceId: string, file: File) => {
    await playFault(spaceId, file.name);
    const stored = await toStoredFile(file);
    const path = files.store(spaceId, file.name, stored);
    // The uploads of a space lie in one container, which bears its id.
    return c.json({ fileName: file.name, mimeType: stored.mimeType, path, containerId: spaceId });
  };

  return new Hono<ServiceEnv>()
    .basePath("/:spaceId/thread-files")
    .post("/upload", member, async (c) => upload(c, c.req.param("spaceId"), await readFilePart(c)))
    .post("/upload-base64", member, async (c) => {
      const { fileName, mimeType, base64 } = await readBody(c, base64Upload);
      const file = new File([Buffer.from(base64, "base64")], fileName, { type: mimeType });
      return upload(c, c.req.param("spaceId"), file);
    })
    .get("/content", member, (c) => {
      const file = files.read(c.req.param("spaceId"), c.req.query("path") ?? "");
      if (!file) throw new Refusal(404, "There is no such file.");
      return serveStoredFile(c, file);
    });
}

/** The name of a file can ask for its upload to fail or to be slow, so that clients can be tried. */
function faultsByName(clock: TimerClock): (spaceId: string, name: string) => Promise<void> {
  const failedOnce = new Set<string>();
  return async (spaceId, name) => {
    if (name.startsWith("mock-slow"))
      await new Promise<void>((go) => clock.after(slowUploadMs, go));
    const key = `${spaceId}/${name}`;
    const failsOnce = name.startsWith("mock-flaky") && !failedOnce.has(key);
    if (failsOnce) failedOnce.add(key);
    if (failsOnce || name.startsWith("mock-fail")) {
      throw new Refusal(500, "The file could not be stored.");
    }
  };
}
