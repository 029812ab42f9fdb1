import { fnv1a } from "../fnv1a.ts";

/** With this in its address, the page of an app's preview opens. */
export const PREVIEW_TOKEN_PARAM = "tovane_preview_token";

/** With the id of the app behind it, a label still fits into the name of a host. */
const maxLength = 26;
const keptLength = 17;

/** Leads elsewhere. */
const reservedLabel = "tovane-live";

/** How the name of a preview's host begins, with the id of its app. */
export const previewHostStart = "^.+-([\\da-f]{8}(?:-[\\da-f]{4}){3}-[\\da-f]{12})";

const localHostPattern = new RegExp(`${previewHostStart}(?:\\.tunnel)?\\.localhost$`, "i");

/** The app whose preview a service of this machine shows under that host. */
export function localPreviewAppId(hostname: string): string | null {
  return localHostPattern.exec(hostname)?.[1] ?? null;
}

/** The host of a preview is called `<label>-<id of the app>`. */
export function previewComponentLabel(name: string): string {
  const label = name
    .trim()
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, "-")
    .replace(/^-|-$/g, "");
  if (!label) {
    throw new Error(`Preview component name "${name}" cannot be converted to a DNS label`);
  }
  if (label.length <= maxLength && label !== reservedLabel) return label;
  const hash = fnv1a(name).toString(16).padStart(8, "0");
  return `${label.slice(0, keptLength).replace(/-$/, "")}-${hash}`;
}
