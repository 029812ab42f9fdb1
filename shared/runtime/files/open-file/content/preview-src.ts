import type { FileLocation } from "../../../../types/tab-config.ts";
import type { AppRuntime } from "../../../app-runtime.ts";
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
  if (isClosed && resolved.mountPath === undefined) {
    return closedFileUrl(runtime, resolved.location);
  }
  return hostedFileUrl(runtime, resolved.location, resolved.mountPath !== undefined);
}
