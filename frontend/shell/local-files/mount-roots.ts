import { resolve } from "node:path";

/** The folders of this device that pages can show documents of, by the containers that they are in the drive. */
export class MountRoots {
  private readonly roots = new Map<string, string>();

  registerMountRoot(containerId: unknown, absRoot: unknown) {
    if (typeof containerId !== "string" || typeof absRoot !== "string") return;
    if (containerId && absRoot) this.roots.set(containerId, resolve(absRoot));
  }

  clearMountRoot(containerId: string) {
    this.roots.delete(containerId);
  }

  getMountRoot(containerId: string): string | null {
    return this.roots.get(containerId) ?? null;
  }
}
