import { toError } from "#shared/to-error.ts";
import { MenuLabels } from "../menus/menu-labels.ts";

/** Of an installation that will never take an update, however often it is tried. */
const signatureFaults = [
  "code signature",
  "code failed to satisfy specified code requirement",
  "does not satisfy its designated requirement",
];

/** Only for who wants to copy it: it may have addresses and traces in it. */
export function rawUpdateErrorDetail(error: unknown): string {
  if (error === null || error === undefined) return "";
  return typeof error === "string" ? error : toError(error).message;
}

export function safeUpdateErrorMessage(error: unknown, labels = new MenuLabels()): string {
  const detail = rawUpdateErrorDetail(error).toLowerCase();
  if (!signatureFaults.some((fault) => detail.includes(fault))) {
    return labels.of("updateCheckFailed");
  }
  return labels.reinstallFromLabel(import.meta.env.DOWNLOAD_URL);
}
