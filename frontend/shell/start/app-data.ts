/*
 * Turns ids into paths under the user-data folder, in four scopes: the device, a user, a user's
 * space and a browser partition. Each path starts from its scope's root, which is made on the
 * disk, synchronously, whenever it is asked for. Paths that end in folder() exist on return, while
 * those that end in join() are only named, and their last step is left to the caller. Ids pass
 * requireNames() before they are joined, so none leads out of its parent.
 */
import { mkdirSync } from "node:fs";
import { join } from "node:path";
import { deviceIdFile } from "#shared/device/device-id.ts";
import type { Variables } from "./environment.ts";

interface UserScope {
  userId: string;
}

interface SpaceScope extends UserScope {
  spaceId: string;
}

export interface ExtensionBundle {
  extensionId: string;
  version: string;
  hash: string;
}

/** Names the paths of the shell's state in the user-data folder, and makes their folders. */
export class AppData {
  /**
   * The folder comes as a function, so it is looked up at each call and not when the object is
   * made.
   */
  constructor(
    private readonly userData: () => string,
    private readonly variables: Variables,
  ) {}

  /** Of this device, whoever is signed in. */
  readonly global = {
    root: (): string => folder(this.userData(), "global"),
    computerSpacesFile: (): string => join(this.global.root(), "computer-spaces.json"),
    deviceIdFile: (): string => deviceIdFile(this.global.root()),
    sitePermissionsFile: (): string => join(this.global.root(), "site-permissions.json"),
    adblockRulesFile: (): string => join(this.global.root(), "adblock-rules"),
    windowSessionsFile: (): string => join(this.global.root(), "window-sessions.json"),
    closedWindowsFile: (): string => join(this.global.root(), "closed-windows.json"),
    extensionBundlesRoot: (): string => folder(this.global.root(), "extension-bundles"),
    extensionBundleDir: ({ extensionId, version, hash }: ExtensionBundle): string => {
      const error = "appData.global.extensionBundleDir requires { extensionId, version, hash }";
      requireNames([extensionId, version, hash], error);
      // Version and hash share one folder name, as in "1.2-ff00", so two bundles of the same
      // version with different hashes lie side by side.
      return folder(this.global.extensionBundlesRoot(), extensionId, `${version}-${hash}`);
    },
  };

  readonly user = {
    root: ({ userId }: UserScope): string => {
      requireNames([userId], "appData.user* called without userId");
      return folder(this.userData(), "users", userId);
    },
    appPartitionsFile: (scope: UserScope): string =>
      join(this.user.root(scope), "app-partitions.json"),
    databaseFile: (scope: UserScope): string => join(this.user.root(scope), "tovane.db"),
    scriptsDir: (scope: UserScope): string =>
      folder(this.user.root(scope), "extension-user-scripts"),
    extensionStorageDir: (scope: UserScope): string =>
      folder(this.user.root(scope), "extension-storage"),
  };

  readonly space = {
    root: ({ userId, spaceId }: SpaceScope): string => {
      requireNames([userId, spaceId], "appData.space* called without { userId, spaceId }");
      // Lies inside the user's root, as in users/u1/spaces/s1, so the same spaceId under two users
      // gives two folders.
      return folder(this.user.root({ userId }), "spaces", spaceId);
    },
    browserDir: (scope: SpaceScope): string => folder(this.space.root(scope), "browser"),
    /** The name of a partition, not a path. */
    browserPartition: ({ userId, spaceId }: SpaceScope): string => {
      const without = "appData.space.browserPartition called without";
      requireNames([userId, spaceId], `${without} { userId, spaceId }`);
      const { TOVANE_ENV } = this.variables;
      if (!TOVANE_ENV) throw new Error(`${without} TOVANE_ENV`);
      return `tovane-${TOVANE_ENV}-browser-user-${spaceId}-${userId}`;
    },
  };

  readonly partition = {
    root: (partition: string): string => {
      // A missing partition becomes blank and is refused below. The check is needed after the
      // replacement too, since dots are kept and ".." would otherwise pass.
      const name = sanitizePartition(partition ?? "");
      requireNames([name], "appData.partition.* called without partition string");
      return folder(this.userData(), "partitions", name);
    },
    rpcPortsFile: (partition: string): string =>
      join(this.partition.root(partition), "rpc-ports.json"),
    // Unlike extensionRuntimeRoot, this makes only the partition's folder and not the last step.
    extensionStorageRoot: (partition: string): string =>
      join(this.partition.root(partition), "extension-storage"),
    extensionRuntimeRoot: (partition: string): string =>
      folder(this.partition.root(partition), "extension-runtime"),
    extensionRuntimeDir: (partition: string, browserExtensionId: string): string => {
      const error = "appData.partition.extensionRuntimeDir requires browserExtensionId";
      requireNames([browserExtensionId], error);
      return folder(this.partition.extensionRuntimeRoot(partition), browserExtensionId);
    },
  };
}

/**
 * Keeps ASCII letters, digits, underscores, dots and hyphens. With the u flag a character outside
 * the basic plane, such as an emoji, becomes one underscore and not two.
 */
export function sanitizePartition(partition: string): string {
  return partition.replace(/[^\w.-]/gu, "_");
}

/** Ids come from pages, and each has to name exactly one folder inside its parent. */
function requireNames(ids: unknown[], error: string) {
  // The first half of the pattern matches a blank, "." and "..", the second a slash or backslash
  // anywhere. Names such as ".a" or "a..b" pass.
  const isName = (id: unknown) => typeof id === "string" && !/^\.{0,2}$|[/\\]/.test(id);
  if (!ids.every(isName)) throw new Error(error);
}

function folder(...steps: string[]): string {
  const path = join(...steps);
  // With recursive, missing parents are made as well, and a folder that is already there is no
  // error.
  mkdirSync(path, { recursive: true });
  return path;
}
