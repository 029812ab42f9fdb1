import type { Sqlite3Static } from "@sqlite.org/sqlite-wasm";
import wasmAddress from "@sqlite.org/sqlite-wasm/sqlite3.wasm?url";

interface LoadOptions {
  /** Hands over an instance of the module that was made with these imports. */
  instantiateWasm(
    imports: WebAssembly.Imports,
    done: (instance: WebAssembly.Instance, module: WebAssembly.Module) => void,
  ): object;
}

type Initialize = (options: LoadOptions) => Promise<Sqlite3Static>;

/**
 * Loads SQLite for this worker. Its script alone would ask for the WebAssembly file late; compiling that
 * while the script is read makes a database open in half the time.
 */
async function load(): Promise<Sqlite3Static> {
  const wasmFile = fetch(new URL(wasmAddress, import.meta.url));
  const compiled = WebAssembly.compileStreaming(wasmFile);
  const [module, library] = await Promise.all([compiled, import("@sqlite.org/sqlite-wasm")]);
  // The other storages of the library need a page that is isolated from other origins.
  const disable = { vfs: { opfs: true, "opfs-vfs": true, "opfs-wl": true, kvvfs: true } };
  Object.assign(globalThis, { sqlite3ApiConfig: { disable } });
  return (library.default as Initialize)({
    instantiateWasm(imports, done) {
      WebAssembly.instantiate(module, imports).then((instance) => done(instance, module));
      return {};
    },
  });
}

/** Starts as soon as a worker has this module, also in a window that only waits to become the host. */
export const sqliteLibrary = load();
