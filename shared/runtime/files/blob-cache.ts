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
      await cache.put(this.pathOf(key), new Response(blob));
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

  /** Keeps the newest entries. */
  trim(limit: number): Promise<void> {
    return this.use(undefined, async (cache) => {
      const requests = await cache.keys();
      const surplus = requests.slice(0, Math.max(0, requests.length - limit));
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
