/*
 * Serves listings, file contents and change events of containers whose folder lies on this device,
 * through the file bridge of the computer. Paths come in relative to the container and are joined
 * to its root, and the paths of events lose that root again on the way out. The root and the
 * ignore patterns are kept per container. `watchRoot` must finish before `subscribeEvents`, as it
 * loads the patterns that events are filtered by; `unwatchRoot` drops both.
 */
import { IgnorePatterns } from "../../../ignore-patterns.ts";
import { DEFAULT_IGNORES } from "../../../ignored-names.ts";
import { newsTimeOf } from "../../../sync/fs-entry.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import type { Disposer } from "../../ground/stores/disposers.ts";
import { leavesContainer, splitFsPath } from "../drive/node-keys.ts";
import type { DeviceFiles } from "./device-files.ts";
import type { FsChangeEvent, FsListing, FsSource } from "./fs-source.ts";

/**
 * Reads the folders that are mounted from this device itself. Changes of what the user has git ignore are not told, or
 * each build would fill the search with its files.
 */
export class LocalFsSource implements FsSource {
  /** Both by container, from their first use until the root is no longer watched. */
  private readonly roots = new Map<string, string>();
  private readonly ignored = new Map<string, IgnorePatterns>();

  constructor(private readonly runtime: AppRuntime) {}

  async listDirectory(
    containerId: string,
    path: string,
    { limit, cursor }: { limit?: number; cursor?: string | null } = {},
  ): Promise<FsListing> {
    // A limit of 0 and an empty or null cursor are left out altogether, not passed on.
    const options = { ...(limit && { limit }), ...(cursor && { cursor }) };
    const answer = await this.files.listDirectory(this.absolute(containerId, path), options);
    // A bare array is taken as the whole listing, with no further page to ask for.
    const page = Array.isArray(answer) ? { entries: answer, hasMore: false, cursor: null } : answer;
    return {
      ...page,
      entries: page.entries.map(({ name, isDir, size, ...times }) => {
        return { name, type: isDir ? "dir" : "file", size, modifiedAt: newsTimeOf(times) };
      }),
      branch: "",
    };
  }

  async watchRoot(containerId: string): Promise<void> {
    await this.files.watch(containerId, this.rootOf(containerId), DEFAULT_IGNORES);
    await this.ignoredIn(containerId);
  }

  async unwatchRoot(containerId: string): Promise<void> {
    await this.files.unwatch(containerId);
    // Only after the bridge has let go, so a failed unwatch keeps both. Once they are gone, the
    // next `watchRoot` reads the mount path and `.gitignore` anew.
    this.ignored.delete(containerId);
    this.roots.delete(containerId);
  }

  subscribeEvents(containerId: string, onEvent: (event: FsChangeEvent) => void): Disposer {
    const ignored = this.ignored.get(containerId);
    if (!ignored) {
      throw new Error(`LocalFsSource: watchRoot must finish before subscribing to ${containerId}`);
    }
    const root = this.rootOf(containerId);
    return this.files.onChanged(({ mountId, dirPath, type, parentDirPath }) => {
      // The listener also hears of other mounts. Their changes, and paths outside the root, become
      // null and are dropped; the root itself is an empty string, not null.
      const path = mountId === containerId ? relativeTo(root, dirPath) : null;
      if (path === null || ignored.ignores(path, false)) return;
      onEvent({
        type: type === "create" || type === "delete" ? type : "modify",
        path,
        parentDirPath:
          (parentDirPath ? relativeTo(root, parentDirPath) : null) ?? splitFsPath(path).dirPath,
      });
    });
  }

  async readFile(containerId: string, path: string): Promise<Uint8Array> {
    const file = await this.files.readFile(this.absolute(containerId, path));
    return new Uint8Array(await file.arrayBuffer());
  }

  private get files(): DeviceFiles {
    const { fs } = this.runtime.computer;
    if (!fs) throw new Error("Computer IPC bridge not available");
    return fs;
  }

  private rootOf(containerId: string): string {
    const known = this.roots.get(containerId);
    if (known) return known;
    const row = this.runtime.drive.data.activeRawRows.find(({ id }) => id === containerId);
    if (!row?.mount_path) {
      throw new Error(`LocalFsSource: no mount_path for container ${containerId}`);
    }
    const root = String(row.mount_path);
    this.roots.set(containerId, root);
    return root;
  }

  private absolute(containerId: string, path: string): string {
    if (leavesContainer(path)) throw new Error(`"${path}" leads out of its folder.`);
    const root = this.rootOf(containerId);
    return path ? `${root}/${path}` : root;
  }

  private async ignoredIn(containerId: string): Promise<IgnorePatterns> {
    const known = this.ignored.get(containerId);
    if (known) return known;
    // Without a readable `.gitignore` the patterns are made from null and kept like others, so the
    // file is not tried again until the root is unwatched.
    const file = await this.readFile(containerId, ".gitignore").catch(() => null);
    const patterns = IgnorePatterns.create(file && new TextDecoder().decode(file));
    this.ignored.set(containerId, patterns);
    return patterns;
  }
}

/** Null for a path outside the root. */
function relativeTo(root: string, path: string): string | null {
  if (path === root) return "";
  // The slash keeps siblings out: with the root `/a/docs`, `/a/docs-old/x` gives null, while
  // `/a/docs/x` loses its first 8 characters and gives `x`.
  return path.startsWith(`${root}/`) ? path.slice(root.length + 1) : null;
}
