import type { FileLocation } from "../../../../types/tab-config.ts";
import type { AppRuntime } from "../../../app-runtime.ts";
import { localMountUrl } from "../../file-host.ts";
import { resolveFileLocation } from "./locate-file.ts";
import { closedFileUrl, hostedFileUrl } from "./read-file.ts";

/** Where a frame gets a document; null for one on a computer. It is a new address each time. */
export async function resolveFilePreviewSrc(
  runtime: AppRuntime,
  location: FileLocation,
  isClosed = false,
): Promise<string | null> {
  const resolved = await resolveFileLocation(runtime, { location });
  if (resolved?.location.type !== "container") return null;
  const { location: place, mountPath } = resolved;
  if (mountPath === undefined) {
    return isClosed ? closedFileUrl(runtime, place) : hostedFileUrl(runtime, place);
  }
  await runtime.registerLocalMount(place.containerId, mountPath);
  return localMountUrl(place.containerId, place.path, isClosed);
}
