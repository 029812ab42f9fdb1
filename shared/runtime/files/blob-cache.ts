const lengthHeader = "Content-Length";

/**
 * Bytes by key in one of the page's request caches, which outlive the page. A browser can deny, fill
 * up or empty them at any time, so nothing here fails: a read misses, a write answers false.
 */
export class BlobCache {
  constructor(
    private readonly name: string,
    private readonly pathPrefix: string,
  ) {}

  read(key: string): Promise<Blob | null> {
    return this.use(null, async (cache) => (await cache.match(this.pathOf(key)))?.blob() ?? null);
  }

  write(key: string, blob: Blob): Promise<boolean> {
    return this.use(false, async (cache) => {
      const headers = { [lengthHeader]: String(blob.size) };
      await cache.put(this.pathOf(key), new Response(blob, { headers }));
      return true;
    });
  }

  delete(key: string): Promise<boolean> {
    return this.use(false, (cache) => cache.delete(this.pathOf(key)));
  }

  /** Oldest first. */
  keys(): Promise<string[]> {
    return this.use([], async (cache) =>
      (await cache.keys()).map(({ url }) =>
        decodeURIComponent(new URL(url).pathname.slice(this.pathPrefix.length)),
      ),
    );
  }

  /** Keeps the newest entries, as far as they fit. */
  trim(maxEntries: number, maxBytes = Number.POSITIVE_INFINITY): Promise<void> {
    return this.use(undefined, async (cache) => {
      const [requests, responses] = await Promise.all([cache.keys(), cache.matchAll()]);
      let bytes = 0;
      const surplus = requests.toReversed().filter((_, age) => {
        // One from before this was noted may be of any size.
        const length = responses.at(-1 - age)?.headers.get(lengthHeader);
        bytes += Number(length ?? maxBytes);
        return age >= maxEntries || bytes > maxBytes;
      });
      await Promise.all(surplus.map((request) => cache.delete(request)));
    });
  }

  /** The cache reads its keys as addresses: unencoded, "a#1.png" and "a#2.png" would be one entry. */
  private pathOf(key: string): string {
    return this.pathPrefix + encodeURIComponent(key);
  }

  private async use<Result>(
    onFailure: Result,
    operation: (cache: Cache) => Promise<Result>,
  ): Promise<Result> {
    try {
      return await operation(await caches.open(this.name));
    } catch {
      return onFailure;
    }
  }
}
