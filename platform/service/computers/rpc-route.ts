/*
 * Answers the one POST by which a member of a space calls a named method on a computer. Checkpoint
 * methods are answered by the service itself; the others pass the checks on device and reach and
 * then go to the computer's line, or to an answer set beforehand if there is no line. The line
 * answers as a stream: for most methods its first item is the whole result, while the pieces of
 * "fs.read" are passed on as they come.
 */
import { Readable } from "node:stream";
import { Hono } from "hono";
import { z } from "zod";
import type { CheckpointManifestReply, ManifestReply } from "#shared/types/changes.ts";
import type { ComputerMethods } from "#shared/types/computer-line.ts";
import { computerOffline } from "#shared/types/failure-codes.ts";
import { restoreRequest, snapshotQuery } from "../changes/change-routes.ts";
import { Checkpoint } from "../changes/checkpoint.ts";
import type { ServiceEnv } from "../env.ts";
import type { ServiceParts } from "../parts.ts";
import { parseBody, Refusal, readBody } from "../refusal.ts";
import { requireMember } from "../spaces/require-member.ts";
import { requireDevice } from "./device-access.ts";
import { computerIsOffline, refuseOffline, refuseOutOfReach } from "./refusals.ts";

const ofCheckpoint = z.object({ checkpointId: z.string() });

/**
 * Parsed only once the method is known to be one of these, so a failure here is about the params.
 * The route takes its list of checkpoint methods from these options; a new one also needs a case
 * in `resultOf`.
 */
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

/** What a turn has changed on a computer the service knows itself. */
const checkpointMethods = checkpointRequest.options.map(({ shape }) => shape.method.value);

/** What the row of a computer says once all that its desktop needs is there. */
const readyForDesktop = {
  dependencies_installed: 1,
  dependencies_install_started_at: null,
  display_available: 1,
};

/**
 * The params stay open because their fields depend on the method; left out, they are an empty
 * object. The time may be from 1 ms to 3,600,000 ms, which is an hour.
 */
const anyRequest = z.object({
  method: z.string(),
  params: z.looseObject({}).default({}),
  timeoutMs: z.number().min(1).max(3_600_000).optional(),
});

/** Calls a method on a computer of a space. */
export function rpcRoute(parts: ServiceParts): Hono<ServiceEnv> {
  const path = "/:spaceId/computers/:computerId/rpc";
  const { computers, hostedComputers, liveDesktops, openedShells, playedAnswers } = parts;
  return new Hono<ServiceEnv>().post(path, requireMember(parts), async (c) => {
    const { spaceId, computerId } = c.req.param();
    const request = await readBody(c, anyRequest);
    const { method, params, timeoutMs } = request;

    // These need no line to the computer, so they are answered before it is looked for.
    if (checkpointMethods.some((known) => known === method)) {
      refuseOffline(parts, spaceId, computerId);
      const known = parseBody(checkpointRequest, request);
      const { checkpointId: changeId } = known.params;
      const address = { userId: c.get("identity"), spaceId, computerId, changeId };
      return c.json({ result: resultOf(new Checkpoint(parts, address), known) });
    }

    await requireDevice(parts, c, computerId);
    // The import has routes of its own, which ask whose device it is.
    if (method.startsWith("browser-import."))
      throw new Refusal(403, "Only an import asks for this.");
    // By this word who opens a file knows that the computer may come back.
    const offline = method.startsWith("fs.") ? computerOffline : undefined;
    // For methods outside "fs." `offline` is undefined, which lets the default text of
    // `refuseOutOfReach` apply.
    refuseOutOfReach(parts, spaceId, computerId, offline);
    const isHosted = hostedComputers.has(computerId);
    const line = await hostedComputers.reach(computerId);
    // Taken only without a line, because taking can use up an answer that was set for a number of
    // calls.
    const played = line ? null : await playedAnswers.get(computerId)?.take(method);
    if (played && "error" in played) throw new Refusal(422, played.error);
    // Sent as it is: it already has the form of a body, with its `result` inside.
    if (played) return c.json(played);
    if (!line) throw new Refusal(503, offline ?? computerIsOffline);
    const given = isHosted
      ? hostedComputers.paramsFor(computerId, spaceId, method, params)
      : params;
    // A browser that has not the tab in question has to show the space.
    const place = method.startsWith("browser.") && { spaceId };
    // False or undefined spreads to nothing, so without a session on the computer the params stay
    // as they were.
    const screen = method === "app-lifecycle.open" && liveDesktops.environmentOn(computerId);
    // Ends the call on the line when the caller breaks off the request.
    const { signal } = c.req.raw;
    // Later fields win: for a browser method the space of the path replaces a `spaceId` among the
    // caller's params.
    const reply = line.stream(method, { ...given, ...screen, ...place }, { timeoutMs, signal });
    // Waiting for the first item lets an early failure still become a status of its own. Once the
    // body of "fs.read" has begun, the 200 is out.
    const first = await reply.next();
    if (method === "terminal.spawn") {
      const { data, sessionId } = first.value as ComputerMethods["terminal.spawn"]["result"];
      const openedBy = c.get("identity");
      if (sessionId && !data) openedShells.note(line, { id: sessionId, spaceId, openedBy });
    }
    if (method.startsWith("setup.")) {
      if (method === "setup.install-deps") computers.tell(computerId, readyForDesktop);
      // The fields stand twice: a result of success true is sent under `result` and again beside
      // it.
      return c.json({ result: first.value, ...(first.value as { success: boolean }) });
    }
    if (method !== "fs.read") return c.json({ result: first.value });
    const json = Readable.toWeb(fileReply(first, reply)) as ReadableStream;
    return c.body(json, 200, { "Content-Type": "application/json" });
  });
}

/** The answer to "fs.read", bit by bit: a file may be larger than the memory. */
function fileReply(
  first: IteratorResult<Buffer, unknown>,
  pieces: AsyncGenerator<Buffer, unknown>,
): Readable {
  // The pieces are base64 text, which needs no escaping between JSON quotes. The piece "QUJD"
  // becomes {"result":{"data":"QUJD"}}.
  async function* reply() {
    yield '{"result":{"data":"';
    // This piece has already left the generator and has to go in front of the rest. If the
    // generator was done at once, the value is no piece, and the data stays empty.
    if (!first.done) yield first.value;
    yield* pieces;
    yield '"}}';
  }
  // Closing also happens when the caller leaves halfway. The generator of the line is then ended
  // here, even if `reply` had not yet begun to read it.
  return Readable.from(reply(), { objectMode: false }).once("close", () => pieces.return(null));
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

/**
 * Moves two flags into objects: `beforeExists` false and `afterExists` true become `before.exists`
 * false and `after.exists` true. The other fields of a path stay.
 */
function asComputersTell(manifest: ManifestReply): CheckpointManifestReply {
  const { revision, manifestHash, paths } = manifest;
  const mutations = paths.map(({ beforeExists, afterExists, ...file }) => {
    return { ...file, before: { exists: beforeExists }, after: { exists: afterExists } };
  });
  return { revision, manifestHash, mutations };
}
