import { EmptyModule } from "./runtime-module.ts";

/** Holds a store that comes with the first view that needs it; that view makes it. */
export class StorePlace<Store extends { close(): void }> extends EmptyModule {
  store: Store | null = null;

  override close() {
    this.store?.close();
    this.store = null;
  }
}
