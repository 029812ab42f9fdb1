/*
 * Answers a request to open the import with the shared toast, for which it keeps the runtime.
 */
import type { AppRuntime } from "../../app-runtime.ts";
import { EmptyModule } from "../../ground/stores/runtime-module.ts";
import { sayNotThereYet } from "./not-there-yet.ts";

export class BrowserImportPlaceholder extends EmptyModule {
  constructor(private readonly runtime: AppRuntime) {
    super();
  }

  open() {
    sayNotThereYet(this.runtime);
  }
}
