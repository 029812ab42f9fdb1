import type { JsonRecord } from "#shared/types/chat.ts";
import { callFields } from "../../../ai-safety/call-fields.ts";
import { obstacleToCaller, requireReach } from "../../../computers/current-caller.ts";
import { computerOf, refuseDeviceToComputers } from "../../../computers/refusals.ts";
import { Refusal } from "../../../refusal.ts";
import type { StoredFile } from "../../../stored-file.ts";
import { isUpload, ThreadFiles } from "../../../thread-files/thread-files.ts";
import { accessOf } from "../agent-access.ts";
import type { Surroundings } from "../surroundings.ts";
import type { CallContext } from "./tool.ts";

interface Address {
  computerId?: string;
  container_drive_item_id?: string;
}

interface Transfer extends Address {
  target_computerId?: string;
  target_container_drive_item_id?: string;
}

/** The permission for all that only looks at a user's own device. */
export const readThere = "read files and terminals there";

/** Whether the agent of this turn may reach any. */
export function hasComputers({ parts: { service } }: Surroundings): boolean {
  return service.computerScript !== undefined && obstacleToCaller() === null;
}

/**
 * What a call reaches, for the rules alone. What it leaves out is filled in here as its tool does it later. Rules tell the
 * agent's computers from those of users, and a folder of the drive may lie on one, too.
 */
export function computerFacts(name: string, input: JsonRecord, call: CallContext): JsonRecord {
  const { containers, deviceFolders, rows } = call.service;
  const { spaceId } = call.message;
  const fields = callFields(name, input);
  const reached = placesOf(name, fields, call).map((place): JsonRecord => {
    const { container_drive_item_id: id = "" } = place;
    const computerId = place.computerId ?? deviceFolders.find(spaceId, id)?.computerId;
    return {
      ...(computerId !== undefined && {
        computerKind: "cloud",
        ...factsOfComputer(computerId, call),
      }),
      // "main" is "Files" too.
      containerId: containers.find(spaceId, id)?.id,
    };
  });
  // What goes from one device to another concerns both.
  const devices = reached.filter(({ computerKind }) => computerKind === "device");
  const concerned = devices.length > 0 ? devices : reached;
  const ids = new Set(concerned.flatMap(({ computerId }) => computerId ?? []));
  const [first] = concerned;
  const other = reached.find((place) => place !== first);
  // The service has the files of a repository itself, whichever computer it was put on.
  const repository = rows.read("drive_items", String(fields.itemId));
  return {
    computerId: [...ids].join(" ") || undefined,
    computerKind: first?.computerKind ?? other?.computerKind,
    container_drive_item_id: first?.containerId,
    otherComputerId: other?.computerId ?? repository?.checkout_computer_id,
    otherContainerId: other?.containerId,
    databaseName: rows.read("databases", String(fields.databaseId))?.name,
    appName: rows.read("drive_items", String(fields.appId))?.name,
  };
}

/** Where a call reads or works, and then where it writes to. */
function placesOf(name: string, fields: JsonRecord, call: CallContext): Address[] {
  const { cloudComputers, containers } = call.service;
  const { spaceId } = call.message;
  const { action, path, root, source_path, target_path } = fields;
  const place = fields as Address;
  // Judging makes no computer.
  const ownComputer = () => cloudComputers.find(spaceId) ?? "";
  switch (name) {
    case "terminal": {
      if (action !== "run" && action !== "create") return [];
      const { computerId = ownComputer() } = workplace(place, call);
      return [{ ...place, computerId }];
    }
    case "git":
      return action === "connect" ? [{ computerId: place.computerId ?? ownComputer() }] : [];
    case "fs": {
      const all = target_path ? [place, targetOf(fields)] : [place];
      const found = all.map(({ computerId, container_drive_item_id: id }) =>
        computerId
          ? { computerId }
          : { container_drive_item_id: id ?? containers.main(spaceId).id },
      );
      const file = action === "read" || action === "info" ? path : source_path;
      return root || attachmentAt(String(file), call) ? found.slice(1) : found;
    }
    default:
      return [place];
  }
}

/** Where a file is moved or copied to. */
export function targetOf(input: Transfer): Address {
  const { target_container_drive_item_id: containerId, target_computerId: computerId } = input;
  return containerId || computerId ? { container_drive_item_id: containerId, computerId } : input;
}

/** An attached file lies in no container. */
export function attachmentAt(path: string, { message, service }: CallContext): StoredFile | null {
  if (!isUpload(path)) return null;
  return new ThreadFiles(service.database, service.clock).find(message.spaceId, path);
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
