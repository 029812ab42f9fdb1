import { deterministicUuid } from "./deterministic-uuid.ts";

/** The row by which a part of an app is tried: whoever makes it first, there is one. */
export function previewRowId(appId: string, type: string, name: string): string {
  return deterministicUuid(appId, `${type}:${name}`);
}
