import { rm, utimes } from "node:fs/promises";
import { Hono } from "hono";
import { z } from "zod";
import type { TransfersReply } from "#shared/types/file-changes.ts";
import { answerOnce } from "../answer-once.ts";
import { askedDeviceFolder, requireDevice } from "../computers/device-access.ts";
import type { ServiceEnv } from "../env.ts";
import type { ServiceParts } from "../parts.ts";
import { parseBody, Refusal, readBody, refusedAmong } from "../refusal.ts";
import { refuseSkillsToComputers } from "../skills/refuse-skills.ts";
import { beginSkill } from "../skills/skill-files.ts";
import { requireMember, requirePerson } from "../spaces/require-member.ts";
import { receiveFile } from "./receive-file.ts";

const containers = z.object({ sourceContainerId: z.string(), targetContainerId: z.string() });
const oneEntry = containers.extend({ sourcePath: z.string(), targetPath: z.string() });
const severalEntries = containers.extend({ moves: z.array(z.tuple([z.string(), z.string()])) });

const uploadedFile = z.object({
  containerId: z.string().optional(),
  path: z.string(),
  /** A name that is taken gets a number. */
  keepsOther: z.literal("true").optional(),
  /** It may have been renamed or deleted while the file came in. */
  folder: z.string().optional(),
  /** The date that the file had where it comes from. */
  lastModified: z.coerce.number().optional(),
});

const newSkill = z.object({ name: z.string() });

/** What members do with the items of a drive beyond changing their rows. */
export function driveRoutes(parts: ServiceParts): Hono<ServiceEnv> {
  const { broadcasts, containers, deviceCopies, deviceFolders, driveItems, entries } = parts;
  const { rows, settings, staged, transfers } = parts;
  const member = requireMember(parts);
  const once = answerOnce(parts.clock);
  const routes = new Hono<ServiceEnv>().basePath("/:spaceId");

  routes.post("/drive/ops/:operation{move|copy}", member, once, async (c) => {
    const { spaceId, operation } = c.req.param();
    const asked = await readBody(c, z.union([severalEntries, oneEntry]));
    const { sourceContainerId, targetContainerId } = asked;
    for (const id of [sourceContainerId, targetContainerId]) await askedDeviceFolder(parts, c, id);
    const carry = (from: string, to: string) => {
      const source = { spaceId, containerId: sourceContainerId, path: from };
      const target = { spaceId, containerId: targetContainerId, path: to };
      const changed = operation === "move" ? [source, target] : [target];
      refuseSkillsToComputers(parts, c, () => changed);
      return operation === "move" ? transfers.move(source, target) : transfers.copy(source, target);
    };
    if (!("moves" in asked)) {
      const renamedCount = await carry(asked.sourcePath, asked.targetPath);
      return c.json({ path: asked.targetPath, renamedCount });
    }
    const moves = new Map(asked.moves);
    let renamedCount = 0;
    const refused = await refusedAmong(moves.keys(), async (from) => {
      renamedCount += await carry(from, moves.get(from) ?? "");
    });
    return c.json({ refused, renamedCount } satisfies TransfersReply);
  });

  routes.post("/drive/upload", member, once, async (c) => {
    const received = staged.newPlace();
    try {
      const fields = await receiveFile(c.req.raw, received, settings.maxUploadBytes);
      const { folder, keepsOther, lastModified, ...wished } = parseBody(uploadedFile, fields);
      if (lastModified !== undefined) {
        const now = Date.now();
        // By a camera whose clock is ahead it would be the newest file for years.
        await utimes(received, now / 1000, Math.min(lastModified, now) / 1000);
      }
      const { spaceId } = c.req.param();
      const { containerId = containers.main(spaceId).id } = wished;
      const onDevice = deviceFolders.find(spaceId, containerId);
      const place = { spaceId, containerId, path: wished.path };
      refuseSkillsToComputers(parts, c, () => [place]);
      const path = keepsOther && !onDevice ? entries.freePath(place) : wished.path;
      if (onDevice) {
        await requireDevice(parts, c, onDevice.computerId);
        await deviceCopies.putInPlace(onDevice, path, received, folder);
      } else entries.putInPlace({ ...place, path }, received, folder);
      return c.json({ containerId, path });
    } finally {
      await rm(received, { force: true });
    }
  });

  // The service keeps no index of the folders of devices. Who shows this one lists it anew.
  routes.post("/drive/mounts/:mountId/index", member, (c) => {
    const { spaceId, mountId } = c.req.param();
    const isThere = deviceFolders.find(spaceId, mountId) !== null;
    if (!isThere) throw new Refusal(404, "This item is no longer there.");
    broadcasts.push(spaceId, "fs:invalidate", { containerId: mountId });
    return c.json({});
  });

  routes.delete("/drive/:itemId", member, once, (c) => {
    const { spaceId, itemId } = c.req.param();
    if (c.req.query("permanent") !== "true") {
      throw new Refusal(400, "An item goes into the trash by way of its row.");
    }
    const item = rows.read("drive_items", itemId);
    if (item?.space_id !== spaceId) throw new Refusal(404, "This item is no longer there.");
    // Somebody else may have brought it back meanwhile.
    if (item.deleted_at === null) throw new Refusal(409, "This item is not in the trash.");
    driveItems.remove(item);
    return c.json({});
  });

  return routes.post("/skills/:skillId/init", member, requirePerson(parts), once, async (c) => {
    const { spaceId, skillId } = c.req.param();
    const { name } = await readBody(c, newSkill);
    return c.json(beginSkill(parts, { spaceId, skillId, name }));
  });
}
