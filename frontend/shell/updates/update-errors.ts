import { toError } from "#shared/to-error.ts";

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

export function safeUpdateErrorMessage(error: unknown): string {
  const detail = rawUpdateErrorDetail(error).toLowerCase();
  if (!signatureFaults.some((fault) => detail.includes(fault))) {
    return "Tovane could not check for updates. Try again later.";
  }
  const { DOWNLOAD_URL } = import.meta.env;
  return `This Tovane install cannot update itself. Reinstall from ${DOWNLOAD_URL}.`;
}
