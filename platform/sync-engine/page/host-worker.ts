import { SyncCore } from "../core.ts";
import { type EngineWindow, notices } from "../session.ts";
import { prepareTables } from "../tables.ts";
import {
  type BoardMessage,
  fileName,
  type HostMessage,
  type HostNews,
  windowLock,
  workerLock,
} from "./board.ts";
import { CallLine, type Line } from "./calls.ts";
import { sqliteLibrary } from "./load-sqlite.ts";
import { openPoolFile } from "./pool-file.ts";
import { workerSurroundings } from "./worker-surroundings.ts";

// Runs in the worker of the window that hosts a database file: the engine's core, for all windows.

let core: Promise<SyncCore>;
/** Under way from the moment that a window has cleared the database. */
let deletion: Promise<void> | undefined;

const tell = (news: HostNews) => self.postMessage(news);

// A worker that was started ahead is of no use then.
sqliteLibrary.catch((error) => tell({ type: "failed", error }));

self.onmessage = async ({ data }: MessageEvent<HostMessage>) => {
  switch (data.type) {
    case "start":
      core = start(data);
      core.then(
        () => tell({ type: "started" }),
        (error) => tell({ type: "failed", error }),
      );
      break;
    case "open":
      openSession(await core, data.windowId, data.line);
      break;
    case "online":
      (await core).online();
      break;
    case "close":
      await deletion;
      // The window that has cleared the database gets its answer before.
      workerSurroundings.soon(() => tell({ type: "closed" }));
  }
};

async function start({
  hostId,
  options,
  edition,
}: HostMessage & { type: "start" }): Promise<SyncCore> {
  const { database, schema } = options;
  const hasLock = new Promise<void>((held) => {
    void navigator.locks.request(workerLock(hostId), () => {
      held();
      return new Promise(() => {});
    });
  });
  const { sqlite, deleteFile } = await openPoolFile(
    database.dbFilename,
    (empty) => prepareTables(empty, schema),
    // Before it runs, whoever starts it learns of the failure.
    (reason) => core.then((running) => running.loseFile(reason)).catch(() => {}),
  );
  const running = new SyncCore({
    sqlite,
    schema,
    surroundings: workerSurroundings,
    deleteFile() {
      deletion = deleteFile();
      return deletion;
    },
  });

  await hasLock;
  const board = new BroadcastChannel(fileName(database.dbFilename));
  const tellHost = () =>
    board.postMessage({ type: "hosted", hostId, edition } satisfies BoardMessage);
  board.onmessage = ({ data }: MessageEvent<BoardMessage>) => {
    // Whoever comes after a deletion waits for the next host, and gets a new file.
    if (deletion) return;
    if (data.type === "joined") tellHost();
    if (data.type === "open") void serveWindow(running, data.windowId, data.line);
  };
  tellHost();
  return running;
}

/** Serves another window until its lock tells that it has gone. */
async function serveWindow(running: SyncCore, windowId: string, lineName: string) {
  const { calls, session } = openSession(running, windowId, new BroadcastChannel(lineName));
  await navigator.locks.request(windowLock(windowId), () => {});
  calls.close();
  if (!deletion) await session.close();
}

function openSession(running: SyncCore, windowId: string, line: Line) {
  const calls = new CallLine<EngineWindow>(line, notices);
  line.postMessage("opened");
  const session = running.openSession(windowId, calls.remote);
  calls.serve(session);
  return { calls, session };
}
