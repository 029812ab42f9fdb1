import { action, observable } from "mobx";
import type { AppRuntime } from "../../app-runtime.ts";
import type { RuntimeModule } from "../../ground/stores/runtime-module.ts";
import type { AppCatalog } from "./app-catalog.ts";

/** Which app the user looks at, or is to confirm the end of. All else comes with the views (`catalogOf`). */
export class AppsStore implements RuntimeModule {
  @observable accessor selectedCatalogId: string | null = null;
  @observable accessor pendingUninstallCatalogId: string | null = null;
  catalog: AppCatalog | null = null;

  constructor(private readonly runtime: AppRuntime) {}

  init() {}

  close() {
    this.catalog?.close();
    this.catalog = null;
  }

  @action openDetail(catalogId: string) {
    this.selectedCatalogId = catalogId;
    this.runtime.customize.open("apps");
  }

  @action closeDetail() {
    this.selectedCatalogId = null;
  }

  @action requestUninstall(catalogId: string) {
    this.pendingUninstallCatalogId = catalogId;
  }

  @action cancelUninstall() {
    this.pendingUninstallCatalogId = null;
  }
}
