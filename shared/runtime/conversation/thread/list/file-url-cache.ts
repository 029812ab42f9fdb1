import { action, observable } from "mobx";

type FetchUrl = (spaceId: string, path: string) => Promise<string | null>;

const maxRetries = 2;

/** The addresses under which views can show the files of threads, by path. */
export class FileUrlCache {
  private readonly urls = observable.map<string, string>();
  private readonly loading = observable.set<string>();
  private readonly errors = observable.set<string>();
  /** The fetch whose answer counts, for each path. */
  private readonly inflight = new Map<string, Promise<string | null>>();
  private readonly retryCount = new Map<string, number>();

  constructor(private readonly fetchUrl: FetchUrl) {}

  get(path: string): string | undefined {
    return this.urls.get(path);
  }

  isLoading(path: string): boolean {
    return this.loading.has(path);
  }

  hasError(path: string): boolean {
    return this.errors.has(path);
  }

  @action ensureUrls(spaceId: string, paths: readonly string[]) {
    for (const path of paths) this.ensureFrom(path, () => this.fetchUrl(spaceId, path));
  }

  /** For a file whose address is had in another way. */
  @action ensureFrom(path: string, fetchUrl: () => Promise<string | null>) {
    if (!this.urls.has(path) && !this.inflight.has(path)) void this.load(path, fetchUrl());
  }

  @action retry(spaceId: string, path: string) {
    const retries = this.retryCount.get(path) ?? 0;
    if (retries >= maxRetries) return;
    this.retryCount.set(path, retries + 1);
    this.invalidate(path);
    this.ensureUrls(spaceId, [path]);
  }

  @action setUrl(path: string, url: string) {
    this.invalidate(path);
    this.urls.set(path, url);
  }

  @action markError(path: string) {
    this.invalidate(path);
    this.errors.add(path);
  }

  /** Forgets one path, or all. An answer that is on its way is dropped. */
  @action invalidate(path?: string) {
    for (const known of [this.urls, this.errors, this.loading, this.inflight]) {
      if (path === undefined) known.clear();
      else known.delete(path);
    }
  }

  private async load(path: string, fetched: Promise<string | null>): Promise<void> {
    const answer = fetched.catch(() => null);
    this.inflight.set(path, answer);
    this.loading.add(path);
    this.errors.delete(path);
    const url = await answer;
    if (this.inflight.get(path) !== answer) return;
    if (url) this.setUrl(path, url);
    else this.markError(path);
  }
}
