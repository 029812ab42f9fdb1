import { copyFileSync, existsSync, renameSync, rmSync } from "node:fs";
import { join } from "node:path";
import type { SyncDatabaseOptions, SyncEngineModule } from "#shared/sync/engine.ts";
import { SyncCore } from "../core.ts";
import type { EngineAccess, EngineWindow } from "../session.ts";
import type { Surroundings } from "../surroundings.ts";
import { WindowDatabase } from "../window-database.ts";
import { NodeSqlite } from "./node-sqlite.ts";
import { nodeSurroundings } from "./surroundings.ts";

export interface TwinOptions {
  /** Where the files lie; without one they are in memory and go with their last window. */
  folder?: string;
  surroundings?: Surroundings;
  /** A file opens only after that. */
  mayOpen?(dbFilename: string): Promise<unknown>;
}

interface OpenFile {
  core: SyncCore;
  path: string;
  windows: Set<OpenWindow>;
}

interface OpenWindow {
  line: Line;
  /** Tells the window that its core has gone. */
  noteLoss(): void;
}

/** The sync engine in Node.js, with any number of windows on each of its files. */
export interface SyncEngineTwin extends SyncEngineModule {
  /**
   * Ends the process that holds the file, as a crash would: nothing is closed, and the other windows go
   * on with a core of their own.
   */
  crash(dbFilename: string): void;
}

export function createSyncEngineTwin({
  folder,
  surroundings = nodeSurroundings,
  mayOpen,
}: TwinOptions = {}): SyncEngineTwin {
  const open = new Map<string, OpenFile>();

  const openFile = ({ database, schema }: SyncDatabaseOptions): OpenFile => {
    const path = folder ? join(folder, database.dbFilename) : ":memory:";
    const file: OpenFile = {
      path,
      windows: new Set(),
      core: new SyncCore({
        sqlite: new NodeSqlite(path),
        schema,
        surroundings,
        deleteFile: async () => {
          open.delete(database.dbFilename);
          deleteFiles(path);
        },
      }),
    };
    open.set(database.dbFilename, file);
    return file;
  };

  const accessTo = (options: SyncDatabaseOptions): EngineAccess => {
    const { dbFilename } = options.database;
    const windowId = crypto.randomUUID();
    return {
      async openSession(engineWindow, noteLoss) {
        if (mayOpen) await mayOpen(dbFilename);
        const file = open.get(dbFilename) ?? openFile(options);
        const line = new Line(engineWindow);
        const session = file.core.openSession(windowId, line.window);
        const window: OpenWindow = { line, noteLoss };
        file.windows.add(window);
        const close = session.close.bind(session);
        session.close = async () => {
          await close();
          file.windows.delete(window);
          if (file.windows.size > 0 || open.get(dbFilename) !== file) return;
          open.delete(dbFilename);
          file.core.close();
        };
        return session;
      },
    };
  };

  return {
    SyncDatabase: class extends WindowDatabase {
      constructor(options: SyncDatabaseOptions) {
        super(accessTo(options));
      }
    },
    async deleteDatabase(dbFilename) {
      if (open.has(dbFilename)) throw new Error(`A window has ${dbFilename} open`);
      if (folder) deleteFiles(join(folder, dbFilename));
    },
    crash(dbFilename) {
      const file = open.get(dbFilename);
      if (!file) throw new Error(`No window has ${dbFilename} open`);
      if (!folder) throw new Error("A file in memory does not survive a crash");
      const ends = fileEnds.filter((end) => existsSync(file.path + end));
      for (const end of ends) copyFileSync(file.path + end, `${file.path}${end}.kept`);
      for (const { line } of file.windows) line.isCut = true;
      file.core.close();
      deleteFiles(file.path);
      for (const end of ends) renameSync(`${file.path}${end}.kept`, file.path + end);
      open.delete(dbFilename);
      for (const { noteLoss } of file.windows) noteLoss();
    },
  };
}

/** What a core says to a window, until the core has crashed. */
class Line {
  isCut = false;
  readonly window: EngineWindow;

  constructor(window: EngineWindow) {
    this.window = new Proxy(window, {
      get:
        (_, name: keyof EngineWindow) =>
        (...values: unknown[]) => {
          const say = window[name] as (...values: unknown[]) => unknown;
          return this.isCut ? new Promise(() => {}) : say(...values);
        },
    });
  }
}

const fileEnds = ["", "-wal", "-journal"];

function deleteFiles(path: string) {
  if (path === ":memory:") return;
  for (const end of fileEnds) rmSync(path + end, { force: true });
}
