import { readFileSync, writeFileSync } from "node:fs";
import type { SitePermissions } from "#platform/browser-engine/contract.ts";
import { attempt } from "#shared/attempt.ts";
import { parseRecord, recordOf } from "#shared/json.ts";
import type { SitePermission } from "#shared/types/browser-engine.ts";

/** Chromium never asks for others in an embedded page, and refuses them. */
const PERMISSION_TYPES = [
  "camera",
  "microphone",
  "geolocation",
  "media",
  "pointerLock",
  "fullscreen",
];

/** These end with a press of Escape, and tell the site nothing. */
const allowedUnasked = ["fullscreen", "pointerLock"];

type Permissions = Record<string, SitePermission>;

/** What the user lets each site do, on this device. One that was never decided on may do little. */
export class SitePermissionStore implements SitePermissions {
  private read: Map<string, Permissions> | null = null;

  /** Without a file all holds until the program ends. */
  constructor(private readonly getFile?: () => string) {}

  decision(origin: string, permission: string): boolean {
    const value = this.getPermission(origin, permission);
    return value === "ask" ? allowedUnasked.includes(permission) : value === "allow";
  }

  list(origin: string): Permissions {
    return Object.fromEntries(
      PERMISSION_TYPES.map((permission) => [permission, this.getPermission(origin, permission)]),
    );
  }

  set(origin: string, permission: string, value: SitePermission) {
    this.sites.set(origin, { ...this.sites.get(origin), [permission]: value });
    this.write();
  }

  clear(origin: string) {
    this.sites.delete(origin);
    this.write();
  }

  private getPermission(origin: string, permission: string): SitePermission {
    return this.sites.get(origin)?.[permission] || "ask";
  }

  private get sites(): Map<string, Permissions> {
    this.read ??= this.load();
    return this.read;
  }

  private load(): Map<string, Permissions> {
    const { getFile } = this;
    const stored = getFile && parseRecord(attempt(() => readFileSync(getFile(), "utf8")));
    const entries = Object.entries(stored ?? {});
    return new Map(entries.map(([origin, values]) => [origin, recordOf(values) as Permissions]));
  }

  /** What can't be written holds until the program ends. */
  private write() {
    const { getFile } = this;
    const stored = Object.fromEntries(this.sites);
    if (getFile) attempt(() => writeFileSync(getFile(), JSON.stringify(stored, null, 2)));
  }
}
