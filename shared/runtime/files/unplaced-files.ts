import { t } from "@lingui/core/macro";
import type { AppRuntime } from "../app-runtime.ts";

/** For files that were dropped where nothing takes them. */
export function tellOfUnplacedFiles({ toast }: Pick<AppRuntime, "toast">) {
  toast.error(t`Files can't be put here. Drop them on a chat, or on "Files" in the drive.`);
}
