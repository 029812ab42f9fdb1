import type { Sqlite3Static } from "@sqlite.org/sqlite-wasm";
import type { SyncFile } from "./gathered-writes.ts";

interface TestFiles {
  open(path: string): SyncFile;
  has(path: string): boolean;
  delete(path: string): void;
}

/**
 * Lets SQLite open files that a test makes, by the rules of the library's own pool of access handles, which
 * its build for Node.js leaves out.
 */
export function installTestFiles(
  { capi, vfs, wasm }: Sqlite3Static,
  name: string,
  files: TestFiles,
) {
  const opened = new Map<unknown, SyncFile>();
  const trying = (act: () => number | undefined) => {
    try {
      return act() ?? 0;
    } catch {
      return capi.SQLITE_IOERR;
    }
  };
  const fileOf = (pointer: unknown) => opened.get(pointer) as SyncFile;
  const memory = (start: unknown, length: number) =>
    wasm.heap8u().subarray(Number(start), Number(start) + length);
  const io = Object.assign(new capi.sqlite3_io_methods(), { $iVersion: 1 });
  // A function that is installed twice would have the signature of one place.
  const none = () => () => 0;
  vfs.installVfs({
    io: {
      struct: io,
      methods: {
        xCheckReservedLock: (_: unknown, out: number) => {
          wasm.poke32(out, 0);
          return 0;
        },
        xClose: none(),
        xDeviceCharacteristics: () => capi.SQLITE_IOCAP_UNDELETABLE_WHEN_OPEN,
        xFileControl: () => capi.SQLITE_NOTFOUND,
        xFileSize: (file: unknown, out: number) => {
          wasm.poke64(out, BigInt(fileOf(file).getSize()));
          return 0;
        },
        xLock: none(),
        xRead: (file: unknown, into: unknown, length: number, at: bigint) =>
          trying(() => {
            const found = fileOf(file).read(memory(into, length), { at: Number(at) });
            if (found >= length) return;
            memory(into, length).fill(0, found);
            return capi.SQLITE_IOERR_SHORT_READ;
          }),
        xSectorSize: () => 4096,
        xSync: (file: unknown) => trying(() => void fileOf(file).flush()),
        xTruncate: (file: unknown, size: bigint) =>
          trying(() => void fileOf(file).truncate(Number(size))),
        xUnlock: none(),
        xWrite: (file: unknown, from: unknown, length: number, at: bigint) =>
          trying(() => {
            const written = fileOf(file).write(memory(from, length), { at: Number(at) });
            return written === length ? 0 : capi.SQLITE_IOERR;
          }),
      },
    },
  } as never);
  const system = Object.assign(new capi.sqlite3_vfs(), {
    $iVersion: 1,
    $szOsFile: Reflect.get(capi.sqlite3_file, "structInfo").sizeof,
    $mxPathname: 512,
    $zName: wasm.allocCString(name, false),
  });
  vfs.installVfs({
    vfs: {
      struct: system,
      methods: {
        xAccess: (_: unknown, name: number, __: number, out: number) => {
          wasm.poke32(out, files.has(wasm.cstrToJs(name) as string) ? 1 : 0);
          return 0;
        },
        xDelete: (_: unknown, name: number) => {
          files.delete(wasm.cstrToJs(name) as string);
          return 0;
        },
        xFullPathname: (_: unknown, name: number, size: number, out: number) =>
          wasm.cstrncpy(out, name, size) < size ? 0 : capi.SQLITE_CANTOPEN,
        xCurrentTime: none(),
        xGetLastError: none(),
        xRandomness: none(),
        xSleep: none(),
        xOpen: (_: unknown, name: number, file: number, flags: number, outFlags: number) => {
          opened.set(file, files.open(wasm.cstrToJs(name) as string));
          const handle = Object.assign(new capi.sqlite3_file(file), { $pMethods: io.pointer });
          handle.dispose();
          wasm.poke32(outFlags, flags);
          return 0;
        },
      },
    },
  } as never);
}
