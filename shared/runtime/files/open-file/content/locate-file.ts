import { selectDriveItemMount, selectDriveItemParent } from "../../../../sync/queries/drive.ts";
import type { FileLocation } from "../../../../types/tab-config.ts";
import type { AppRuntime } from "../../../app-runtime.ts";
import { waitAtMost } from "../../../ground/db/time-limit.ts";
import { leavesContainer } from "../../drive/node-keys.ts";
import { type FileTarget, fileLocationFromTarget } from "../../places/file-location.ts";

export interface ResolvedLocation {
  location: FileLocation;
  /** The folder of this device that the container is. */
  mountPath?: string;
}

const maxAncestors = 100;
/** Right after a start the device does not know yet which computer it is. */
const identityMs = 5_000;

/** Null when nothing tells where the file lies. */
export async function resolveFileLocation(
  runtime: AppRuntime,
  target: FileTarget,
): Promise<ResolvedLocation | null> {
  const { db, isLocalMountAvailable, space } = runtime;
  const { driveItemId } = target;
  const spaceId = target.spaceId || space.currentSpaceId || "";
  const given = fileLocationFromTarget({ ...target, spaceId });
  if (given?.type === "computer") return { location: given };
  const containerId =
    target.containerId || given?.containerId || (await findContainerAncestor(runtime, driveItemId));
  if (!containerId) return null;
  const path = given?.path || target.filePath || "";
  const location = { type: "container", spaceId, containerId, path, driveItemId } as const;
  if (!isLocalMountAvailable) return { location };
  // Some containers have no row, such as that of the attachments.
  const [item] = await db.getAll(...selectDriveItemMount(containerId));
  const mountPath = item?.type === "mount" && item.mount_path;
  // On any other device the same path leads to somebody else's file, and the service refuses one that leads out.
  const isHere =
    mountPath && !leavesContainer(path) && (await isThisDevice(runtime, item.computer_id));
  return isHere ? { location, mountPath: String(mountPath) } : { location };
}

export async function isThisDevice(
  { computer }: AppRuntime,
  computerId: unknown,
): Promise<boolean> {
  if (!computer.deviceComputerId) await waitAtMost(identityMs, computer.loadComputerIdentity());
  return computerId === computer.deviceComputerId;
}

/** The item itself counts. */
export async function findContainerAncestor(
  { db }: AppRuntime,
  driveItemId: string | undefined,
): Promise<string | null> {
  let id = driveItemId;
  for (let step = 0; id && step < maxAncestors; step++) {
    const [item] = await db.getAll(...selectDriveItemParent(id));
    if (["app", "storage", "mount"].includes(String(item?.type))) return id;
    id = item?.parent_drive_item_id ? String(item.parent_drive_item_id) : undefined;
  }
  return null;
}
