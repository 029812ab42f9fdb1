import { type Context, Hono } from "hono";
import { z } from "zod";
import type { CheckpointManifestReply, ManifestReply } from "#shared/types/changes.ts";
import { refuseOffline } from "../computers/office.ts";
import type { ServiceEnv } from "../env.ts";
import type { ServiceParts } from "../parts.ts";
import { Refusal, readBody } from "../refusal.ts";
import { requireMember } from "../spaces/require-member.ts";
import { Checkpoint } from "./checkpoint.ts";

const scope = z.discriminatedUnion("type", [
  z.object({ type: z.literal("all") }),
  z.object({ type: z.literal("paths"), paths: z.array(z.string()) }),
]);

const snapshotQuery = z.object({ path: z.string(), version: z.enum(["before", "after"]) });

const ofCheckpoint = z.object({ checkpointId: z.string() });

const rpcRequest = z.discriminatedUnion("method", [
  z.object({ method: z.literal("checkpoints.getManifest"), params: ofCheckpoint }),
  z.object({
    method: z.literal("checkpoints.readSnapshot"),
    params: ofCheckpoint.extend(snapshotQuery.shape),
  }),
  z.object({
    method: z.literal("checkpoints.restore"),
    params: ofCheckpoint.extend({ scope, version: z.literal("before").optional() }),
  }),
]);

/** Reads and restores what a turn has changed: in the storage of a space, or on one of its computers. */
export function changeRoutes(parts: ServiceParts): Hono<ServiceEnv> {
  const member = requireMember(parts);
  const checkpointOf = (c: Context<ServiceEnv>, changeId = c.req.param("changeId") ?? "") => {
    const { spaceId = "", computerId = null } = c.req.param();
    return new Checkpoint(parts, { userId: c.get("identity"), spaceId, computerId, changeId });
  };

  return new Hono<ServiceEnv>()
    .basePath("/:spaceId")
    .get("/changes/storage/:changeId/manifest", member, (c) => c.json(checkpointOf(c).manifest()))
    .get("/changes/storage/:changeId/snapshot", member, (c) => {
      const { data: query } = snapshotQuery.safeParse(c.req.query());
      if (!query) throw new Refusal(400, "A snapshot is named by its path and version.");
      return c.json(checkpointOf(c).readSnapshot(query.path, query.version));
    })
    .post("/changes/storage/:changeId/restore", member, async (c) => {
      const body = await readBody(c, z.object({ scope }));
      return c.json(checkpointOf(c).restore(body.scope));
    })
    .post("/computers/:computerId/rpc", member, async (c) => {
      const request = await readBody(c, rpcRequest);
      refuseOffline(parts, c.req.param("spaceId"), c.req.param("computerId"));
      return c.json({ result: resultOf(checkpointOf(c, request.params.checkpointId), request) });
    });
}

function resultOf(checkpoint: Checkpoint, { method, params }: z.infer<typeof rpcRequest>) {
  switch (method) {
    case "checkpoints.getManifest":
      return asComputersTell(checkpoint.manifest());
    case "checkpoints.readSnapshot":
      return checkpoint.readSnapshot(params.path, params.version);
    case "checkpoints.restore":
      return checkpoint.restore(params.scope);
  }
}

function asComputersTell(manifest: ManifestReply): CheckpointManifestReply {
  const { revision, manifestHash, paths } = manifest;
  const mutations = paths.map(({ beforeExists, afterExists, ...file }) => {
    return { ...file, before: { exists: beforeExists }, after: { exists: afterExists } };
  });
  return { revision, manifestHash, mutations };
}
