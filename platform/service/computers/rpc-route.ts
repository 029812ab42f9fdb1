import { Readable } from "node:stream";
import { Hono } from "hono";
import { z } from "zod";
import type { CheckpointManifestReply, ManifestReply } from "#shared/types/changes.ts";
import { restoreRequest, snapshotQuery } from "../changes/change-routes.ts";
import { Checkpoint } from "../changes/checkpoint.ts";
import type { ServiceEnv } from "../env.ts";
import { statsAt } from "../files/disk-paths.ts";
import { type FilePlace, placeOnComputer } from "../files/file-place.ts";
import { fileNotFound } from "../files/not-found.ts";
import { openDiskFile } from "../files/open-file.ts";
import { refuseOtherMachines } from "../origins.ts";
import type { ServiceParts } from "../parts.ts";
import { Refusal, readBody } from "../refusal.ts";
import { requireMember } from "../spaces/require-member.ts";
import { refuseOffline, refuseOutOfReach } from "./office.ts";
import { commandParams, runCommand } from "./run-command.ts";

const ofFile = z.object({ filePath: z.string() });
const ofCheckpoint = z.object({ checkpointId: z.string() });

const fileRequest = z.discriminatedUnion("method", [
  z.object({ method: z.literal("fs.read"), params: ofFile }),
  z.object({ method: z.literal("fs.write"), params: ofFile.extend({ data: z.base64() }) }),
]);

const commandRequest = z.object({ method: z.literal("process.exec"), params: commandParams });

const checkpointRequest = z.discriminatedUnion("method", [
  z.object({ method: z.literal("checkpoints.getManifest"), params: ofCheckpoint }),
  z.object({
    method: z.literal("checkpoints.readSnapshot"),
    params: ofCheckpoint.extend(snapshotQuery.shape),
  }),
  z.object({
    method: z.literal("checkpoints.restore"),
    params: ofCheckpoint.extend({
      ...restoreRequest.shape,
      version: z.literal("before").optional(),
    }),
  }),
]);

/** Calls a method on a computer of a space. */
export function rpcRoute(parts: ServiceParts): Hono<ServiceEnv> {
  const path = "/:spaceId/computers/:computerId/rpc";
  return new Hono<ServiceEnv>().post(path, requireMember(parts), async (c) => {
    const { spaceId, computerId } = c.req.param();
    const request = await readBody(c, z.union([fileRequest, commandRequest, checkpointRequest]));

    if (request.method === "process.exec") {
      refuseOtherMachines(c);
      refuseOutOfReach(parts, spaceId, computerId);
      const disk = parts.containers.computerFolder(computerId, spaceId);
      return c.json({ result: await runCommand(disk, request.params, c.req.raw.signal) });
    }

    if (request.method === "fs.read" || request.method === "fs.write") {
      // By this word who opens a file knows that the computer may come back.
      refuseOutOfReach(parts, spaceId, computerId, "computer_offline");
      const { filePath } = request.params;
      const place = placeOnComputer(spaceId, computerId, filePath);
      if (!place) throw new Refusal(400, `"${filePath}" is no path of a file.`);
      if (request.method === "fs.read") {
        const json = Readable.toWeb(await readFileReply(parts, place)) as ReadableStream;
        return c.body(json, 200, { "Content-Type": "application/json" });
      }
      parts.files.write(place, Buffer.from(request.params.data, "base64"));
      return c.json({ result: { success: true } });
    }

    refuseOffline(parts, spaceId, computerId);
    const { checkpointId: changeId } = request.params;
    const address = { userId: c.get("identity"), spaceId, computerId, changeId };
    return c.json({ result: resultOf(new Checkpoint(parts, address), request) });
  });
}

/** The answer to "fs.read", bit by bit: a file may be larger than the memory. */
async function readFileReply({ files }: ServiceParts, place: FilePlace): Promise<Readable> {
  const path = files.pathOf(place);
  if (!path || !statsAt(path)?.isFile()) throw new Refusal(404, fileNotFound);
  const file = await openDiskFile(path);

  async function* reply() {
    yield '{"result":{"data":"';
    // Base64 has four signs for each three bytes.
    let rest = Buffer.alloc(0);
    for await (const chunk of file.size > 0 ? file.stream(0, file.size) : []) {
      const bytes = Buffer.concat([rest, chunk]);
      const length = bytes.length - (bytes.length % 3);
      yield bytes.toString("base64", 0, length);
      rest = bytes.subarray(length);
    }
    yield `${rest.toString("base64")}"}}`;
  }
  return Readable.from(reply(), { objectMode: false }).once("close", () => file.close());
}

function resultOf(checkpoint: Checkpoint, { method, params }: z.infer<typeof checkpointRequest>) {
  switch (method) {
    case "checkpoints.getManifest":
      return asComputersTell(checkpoint.manifest());
    case "checkpoints.readSnapshot":
      return checkpoint.readSnapshot(params.path, params.version);
    case "checkpoints.restore":
      return checkpoint.restore(params);
  }
}

function asComputersTell(manifest: ManifestReply): CheckpointManifestReply {
  const { revision, manifestHash, paths } = manifest;
  const mutations = paths.map(({ beforeExists, afterExists, ...file }) => {
    return { ...file, before: { exists: beforeExists }, after: { exists: afterExists } };
  });
  return { revision, manifestHash, mutations };
}
