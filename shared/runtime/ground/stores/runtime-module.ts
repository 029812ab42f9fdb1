/** The lifecycle of a store: what `init` starts, `close` ends. */
export interface RuntimeModule {
  init(): unknown;
  close(): void;
}

/** Stands where a store will be. */
export class EmptyModule implements RuntimeModule {
  init() {}
  close() {}
}
