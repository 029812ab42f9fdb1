/** Text kept by key. A read that the platform refuses gives null, a refused write does nothing. */
export interface RuntimeStorage {
  get(key: string): string | null;
  set(key: string, value: string): void;
  remove(key: string): void;
  clear(): void;
  keys(): string[];
  /** Resolves when the storage can be read; absent where that is at once. */
  whenReady?(): Promise<void>;
}
