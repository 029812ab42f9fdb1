import { randomUUID } from "node:crypto";
import { Hono } from "hono";
import { closedHostOf } from "#shared/file-host-bridge/closed-hosts.ts";
import { containerNotFound } from "#shared/types/failure-codes.ts";
import { refuseDeviceToComputers } from "../computers/refusals.ts";
import type { ServiceEnv } from "../env.ts";
import type { ServiceParts } from "../parts.ts";
import { Refusal } from "../refusal.ts";
import { requireMember } from "../spaces/require-member.ts";

/** Tells a member the origin of a container's documents. */
export function fileHostTokenRoute(parts: ServiceParts): Hono<ServiceEnv> {
  const { containers, deviceFolders, fileHosts, settings } = parts;
  const reader = requireMember(parts, undefined, containerNotFound);
  return new Hono<ServiceEnv>().get("/:spaceId/file-host/token", reader, (c) => {
    const spaceId = c.req.param("spaceId");
    const asked = c.req.query("containerId") ?? "";
    const containerId = asked === spaceId ? spaceId : containers.find(spaceId, asked)?.id;
    if (!containerId) throw new Refusal(404, containerNotFound);
    const folder = deviceFolders.find(spaceId, containerId);
    if (folder) refuseDeviceToComputers(parts, c.get("identity"), folder.computerId);
    const name = fileHosts.nameOf({ identity: c.get("identity"), spaceId, containerId });
    // The name alone opens the files. Another token makes another address, so that a frame loads anew.
    const origin = settings.originOf(c.req.query("closed") ? closedHostOf(name) : name);
    return c.json({ origin, token: randomUUID() });
  });
}
