interface RemovalOptions {
  since?: number;
  origins?: string[];
  excludeOrigins?: string[];
}

/** By the names of `chrome.browsingData`, as Chromium's own protocol has them. */
const storageTypes: Record<string, string> = {
  cookies: "cookies",
  cacheStorage: "cache_storage",
  fileSystems: "file_systems",
  indexedDB: "indexeddb",
  localStorage: "local_storage",
  serviceWorkers: "service_workers",
};

/** Nothing of this is kept here. */
const neverKept = ["appcache", "formData", "pluginData", "webSQL"];

const removable = [...Object.keys(storageTypes), ...neverKept, "cache", "downloads", "history"];

interface DataKeepers {
  /** Chromium's own protocol, for the partition's storage. */
  send(method: string, params: object): Promise<unknown>;
  /** What the program itself keeps, by another call of an extension. */
  ask(type: string, payload: object): Promise<unknown>;
}

/** `chrome.browsingData`. Removes all that is asked for, or fails before it has removed anything. */
export async function callBrowsingData(
  method: string,
  [options, wanted]: unknown[],
  keepers: DataKeepers,
): Promise<unknown> {
  if (method === "settings") return describeSettings();
  // Such as `removeLocalStorage`.
  const [, single] = /^remove(\w+)$/.exec(method) ?? [];
  if (method !== "remove" && !single)
    throw new Error(`chrome.browsingData.${method} is not available`);
  const names = single
    ? [
        single
          .replace("IndexedDB", "indexedDB")
          .replace(/^[A-Z](?=[a-z])/, (letter) => letter.toLowerCase()),
      ]
    : Object.entries(wanted ?? {}).flatMap(([name, isWanted]) => (isWanted ? name : []));
  const removals = names.map((name) => removalOf(name, (options ?? {}) as RemovalOptions, keepers));
  for (const remove of removals) await remove();
  return undefined;
}

function removalOf(name: string, options: RemovalOptions, { send, ask }: DataKeepers) {
  const { since = 0, origins, excludeOrigins } = options;
  const fail = (why: string) => new Error(`Extensions can't remove "${name}" here: ${why}.`);
  if (neverKept.includes(name)) return async () => {};
  if (name === "downloads") return () => ask("downloads.erase", { startedAfter: since });
  if (name === "history") return () => ask("history.deleteRange", { startTime: since });
  if (!removable.includes(name)) throw fail("only the user does");
  if (since > 0) throw fail("nobody knows how old it is, so it goes as a whole or not at all");
  if (excludeOrigins) throw fail("no site can be left out");
  if (name === "cache") return () => send("Network.clearBrowserCache", {});
  // All at once would take what extensions store themselves along.
  if (!origins && name !== "cookies") throw fail("its sites have to be named, as origins");
  return async () => {
    for (const origin of origins ?? ["*"]) {
      await send("Storage.clearDataForOrigin", { origin, storageTypes: storageTypes[name] });
    }
  };
}

function describeSettings() {
  const all = (value: boolean) => Object.fromEntries(removable.map((name) => [name, value]));
  return {
    options: { since: 0, originTypes: { unprotectedWeb: true } },
    dataToRemove: all(false),
    dataRemovalPermitted: { ...all(true), passwords: false },
  };
}
