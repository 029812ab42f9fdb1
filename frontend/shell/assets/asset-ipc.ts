/*
 * Serves a picture cache, kept in a folder under the user data path, through three calls. The
 * handlers test what the page sent before the cache sees it.
 */
import { join } from "node:path";
import type { Shell } from "../shell.ts";
import { AssetCache, type RemotePicture } from "./asset-cache.ts";

type AssetCall = Partial<RemotePicture>;

export function registerAssetIpc({ calls, clock, host }: Shell) {
  const cache = new AssetCache(join(host.app.getPath("userData"), "asset-cache"), host, clock);

  calls.handle<AssetCall>("asset:read", (_, { id } = {}) => (isName(id) ? cache.read(id) : null));
  calls.handle<AssetCall>("asset:writeRemote", (_, { id, url, ...request } = {}) =>
    isName(id) && isName(url) ? cache.writeRemote({ id, url, ...request }) : null,
  );
  calls.handle<AssetCall>("asset:delete", (_, { id } = {}) => {
    if (isName(id)) cache.delete(id);
  });
}

/**
 * An empty string counts as missing, so a read with id "" answers null.
 */
function isName(value: unknown): value is string {
  return typeof value === "string" && value !== "";
}
