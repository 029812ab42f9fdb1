import { Hono } from "hono";
import { z } from "zod";
import { idempotencyHeader, type SyncUploadOp } from "#shared/sync/upload.ts";
import { requireIdentity } from "../auth/require-identity.ts";
import type { ServiceEnv } from "../env.ts";
import type { ServiceParts } from "../parts.ts";
import { readBody } from "../refusal.ts";
import type { UploadRules } from "./upload-rules.ts";
import { Uploads } from "./uploads.ts";

/** SQLite would end a text at its first NUL, and lose what comes after it. */
const text = z.string().transform((value) => value.replaceAll("\0", ""));

const columns = z.record(z.string(), z.union([text, z.number(), z.null()]));

const uploadRequest = z.object({
  ops: z.array(
    z.object({
      table: z.string(),
      op: z.enum(["PUT", "PATCH", "DELETE"]),
      id: z.string(),
      data: columns.optional(),
      previous: columns.optional(),
      parentId: z.string().optional(),
    }),
  ) satisfies z.ZodType<SyncUploadOp[]>,
});

export function syncRoutes(parts: ServiceParts, rules: readonly UploadRules[]): Hono<ServiceEnv> {
  const { callers, clock, database, driveItems, rows, tokens } = parts;
  const uploads = new Uploads(database, rows, callers, clock, driveItems, rules);
  return new Hono<ServiceEnv>()
    .post("/", requireIdentity(tokens), async (c) => {
      const { ops } = await readBody(c, uploadRequest, "This is no list of changes.");
      return c.json(uploads.apply(c.get("identity"), ops, c.req.header(idempotencyHeader)));
    })
    .get("/generation", requireIdentity(tokens), (c) => c.json({ generation: database.identity }));
}
