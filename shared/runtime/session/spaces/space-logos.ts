/*
 * Keeps an observable map of logo addresses in step with the latest list of spaces. Each pass
 * drops the ids that have no logo now, sets cached addresses at once and lets the others follow
 * when their promises resolve.
 */
import { action, observable, runInAction } from "mobx";
import type { SpaceSummary } from "../../../types/accounts.ts";
import type { AppRuntime } from "../../app-runtime.ts";

/** The addresses under which the logos of spaces can be shown. */
export class SpaceLogos {
  /** By the id of the space. */
  readonly urls = observable.map<string, string>();
  private generation = 0;

  constructor(private readonly runtime: AppRuntime) {}

  @action resolve(spaces: readonly SpaceSummary[]) {
    const { files } = this.runtime;
    const generation = ++this.generation;
    const withLogo = new Set(spaces.filter(({ logoPath }) => logoPath).map(({ id }) => id));
    for (const id of this.urls.keys()) if (!withLogo.has(id)) this.urls.delete(id);

    for (const { id, logoPath } of spaces) {
      if (!logoPath) continue;
      const cached = files.getCachedFileUrl(id, logoPath);
      if (cached) {
        this.urls.set(id, cached);
        continue;
      }
      // Until this resolves, an address from an earlier pass stays in the map.
      void files.resolveFileUrl(id, logoPath).then((url) => {
        // A later pass has begun, and its list may hold another logo or none.
        if (generation !== this.generation) return;
        runInAction(() => (url ? this.urls.set(id, url) : this.urls.delete(id)));
      });
    }
  }
}
