/*
 * Lets members of a space read the manifest and the snapshots of a change to its storage, and
 * restore it. Each request builds a Checkpoint from its own address and identity. Reads use the
 * parts of the service directly, while a restore runs inside changeFiles, which supplies the files
 * and the transaction.
 */
import { type Context, Hono } from "hono";
import { z } from "zod";
import type { ServiceEnv } from "../env.ts";
import type { ServiceParts } from "../parts.ts";
import { Refusal, readBody } from "../refusal.ts";
import { requireMember } from "../spaces/require-member.ts";
import { type ChangeParts, changeFiles } from "./change-files.ts";
import { Checkpoint, type CheckpointAddress } from "./checkpoint.ts";

const changeScope = z.discriminatedUnion("type", [
  z.object({ type: z.literal("all") }),
  z.object({ type: z.literal("paths"), paths: z.array(z.string()) }),
]);

/** Clients that do not know `force` can't ask their user. */
export const restoreRequest = z.object({ scope: changeScope, force: z.boolean().default(true) });

export const snapshotQuery = z.object({ path: z.string(), version: z.enum(["before", "after"]) });

/** Reads and restores what a turn has changed in the storage of a space. */
export function changeRoutes(parts: ServiceParts): Hono<ServiceEnv> {
  const member = requireMember(parts);
  // Without a computer the address means storage, as ChangeRecorder files such changes.
  const addressOf = (c: Context<ServiceEnv>): CheckpointAddress => {
    const { spaceId = "", changeId = "" } = c.req.param();
    return { userId: c.get("identity"), spaceId, computerId: null, changeId };
  };
  const checkpointOf = (c: Context<ServiceEnv>) => new Checkpoint(parts, addressOf(c));

  return new Hono<ServiceEnv>()
    .basePath("/:spaceId")
    .get("/changes/storage/:changeId/manifest", member, (c) => c.json(checkpointOf(c).manifest()))
    .get("/changes/storage/:changeId/snapshot", member, (c) => {
      // Parsed without throwing, so that a bad query becomes a 400 with a message of its own.
      const { data: query } = snapshotQuery.safeParse(c.req.query());
      if (!query) throw new Refusal(400, "A snapshot is named by its path and version.");
      return c.json(checkpointOf(c).readSnapshot(query.path, query.version));
    })
    .post("/changes/storage/:changeId/restore", member, async (c) => {
      // The body is read before the transaction, which can't wait and may run several times.
      const request = await readBody(c, restoreRequest);
      // These parts hide the outer ones on purpose: each run needs a new Checkpoint that works on
      // the files of its transaction.
      const restore = (parts: ChangeParts) => new Checkpoint(parts, addressOf(c)).restore(request);
      return c.json(await changeFiles(parts, restore));
    });
}
