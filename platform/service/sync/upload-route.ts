import type { Handler } from "hono";
import { z } from "zod";
import { IDEMPOTENCY_HEADER, type SyncUploadOp } from "#shared/sync/upload.ts";
import type { ServiceEnv } from "../env.ts";
import type { Uploads } from "./uploads.ts";

/** SQLite would end a text at its first NUL, and lose what comes after it. */
const text = z.string().transform((value) => value.replaceAll("\0", ""));

const uploadRequest = z.object({
  ops: z.array(
    z.object({
      table: z.string(),
      op: z.enum(["PUT", "PATCH", "DELETE"]),
      id: z.string(),
      data: z.record(z.string(), z.union([text, z.number(), z.null()])).optional(),
    }),
  ) satisfies z.ZodType<SyncUploadOp[]>,
});

export function uploadRoute(uploads: Uploads): Handler<ServiceEnv> {
  return async (c) => {
    const body = uploadRequest.safeParse(await c.req.json().catch(() => null));
    if (!body.success) return c.json({ error: "This is no list of changes." }, 400);
    const key = c.req.header(IDEMPOTENCY_HEADER);
    return c.json(uploads.apply(c.get("identity"), body.data.ops, key));
  };
}
