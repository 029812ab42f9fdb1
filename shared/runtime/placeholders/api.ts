/*
 * Sends requests to paths under one base URL through the runtime's own `fetch`.
 */
import type { AppRuntime } from "../app-runtime.ts";
import { EmptyModule } from "../runtime-module.ts";

export class ApiPlaceholder extends EmptyModule {
  constructor(
    readonly baseUrl: string,
    private readonly runtime: AppRuntime,
  ) {
    super();
  }

  fetch(path: string, init?: RequestInit): Promise<Response> {
    const headers = this.runtime.apiRequestHeaders();
    // `headers` comes last, so it replaces any `init.headers` as a whole instead of merging with
    // them.
    return this.runtime.fetch(this.baseUrl + path, { ...init, headers });
  }
}
