import type { JsonRecord } from "#shared/types/chat.ts";
import { callFields } from "../../../ai-safety/call-fields.ts";
import { obstacleToCaller, requireReach } from "../../../computers/current-caller.ts";
import { computerOf, refuseDeviceToComputers } from "../../../computers/refusals.ts";
import { Refusal } from "../../../refusal.ts";
import { accessOf } from "../agent-access.ts";
import type { Surroundings } from "../surroundings.ts";
import type { CallContext } from "./tool.ts";

interface Address {
  computerId?: string;
  container_drive_item_id?: string;
}

/** The permission for all that only looks at a user's own device. */
export const readThere = "read files and terminals there";

/** Whether the agent of this turn may reach any. */
export function hasComputers({ parts: { service } }: Surroundings): boolean {
  return service.computerScript !== undefined && obstacleToCaller() === null;
}

/** Rules tell the agent's computers from those of users. A folder of the drive may lie on one, too. */
export function computerFacts(name: string, input: JsonRecord, call: CallContext): JsonRecord {
  const { deviceFolders } = call.service;
  const fields = callFields(name, input);
  const containerIds = [fields.container_drive_item_id, fields.target_container_drive_item_id];
  const mounted = containerIds.flatMap((id) => {
    return deviceFolders.find(call.message.spaceId, String(id))?.computerId ?? [];
  });
  const named = [fields.computerId, fields.target_computerId, ...mounted];
  const facts = named.map((id) => factsOfComputer(String(id), call));
  const devices = facts.filter(({ computerKind }) => computerKind === "device");
  // What goes from one to another concerns both.
  const concerned = devices.length > 0 ? devices : facts;
  const ids = new Set(concerned.flatMap(({ computerId }) => computerId ?? []));
  if (ids.size === 0) return {};
  return { computerId: [...ids].join(" "), computerKind: devices.length > 0 ? "device" : "cloud" };
}

/** Refuses one that the agent is not given. */
export function factsOfComputer(computerId: string, { service, message }: CallContext): JsonRecord {
  const computer = computerOf(service, message.spaceId, computerId);
  if (!computer) return {};
  if (!accessOf(service, message).hasComputer(computerId)) {
    throw new Refusal(403, "This computer is not among those that you can use.");
  }
  refuseDeviceToComputers(service, message.userId, computerId);
  return { computerId, computerKind: computer.type === "device" ? "device" : "cloud" };
}

/** Where a command runs. No computer stands for the space's own, and no folder for the space's home there. */
export function workplace(
  { computerId, container_drive_item_id: containerId }: Address,
  { service, message: { spaceId } }: CallContext,
): { computerId?: string; folder: string } {
  requireReach();
  if (!containerId) return { computerId, folder: "" };
  const mounted = service.deviceFolders.find(spaceId, containerId);
  if (mounted) return { computerId: mounted.computerId, folder: mounted.root };
  const { id, folder } = service.containers.reach(spaceId, containerId);
  const hasFiles =
    !computerId ||
    service.hostedComputers.has(computerId) ||
    service.rows.read("drive_items", id)?.checkout_computer_id === computerId;
  if (!hasFiles) throw new Refusal(422, "That computer does not have this part of the drive.");
  return { computerId, folder };
}
