import { EmptyModule } from "../runtime-module.ts";
import type { VaultStore } from "./vault-store.ts";

/** Holds the vault of this page, which comes with the first view that shows it (`vaultOf`). */
export class VaultPlace extends EmptyModule {
  store: VaultStore | null = null;

  override close() {
    this.store?.close();
    this.store = null;
  }
}
