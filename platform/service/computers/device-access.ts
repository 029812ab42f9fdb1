import type { Context } from "hono";
import type { ServiceEnv } from "../env.ts";
import type { ServiceParts } from "../parts.ts";
import type { DeviceFolder } from "./device-folders.ts";
import { refuseOutsiders } from "./reach.ts";
import { refuseDeviceToComputers } from "./refusals.ts";

type Parts = Pick<ServiceParts, "deviceFolders" | "rows" | "settings" | "users">;

/** Refuses who may not reach any computer, and on the device of a user the tokens of others. */
export async function requireDevice(
  parts: Omit<Parts, "deviceFolders">,
  c: Context<ServiceEnv>,
  computerId: string,
): Promise<void> {
  await refuseOutsiders(parts.settings.computers, c);
  refuseDeviceToComputers(parts, c.get("identity"), computerId);
}

/** What a request names by its container, for those who may reach it. Null where the files are the service's own. */
export async function askedDeviceFolder(
  parts: Parts,
  c: Context<ServiceEnv>,
  containerId: string,
): Promise<DeviceFolder | null> {
  const folder = parts.deviceFolders.find(c.req.param("spaceId") ?? "", containerId);
  if (folder) await requireDevice(parts, c, folder.computerId);
  return folder;
}
