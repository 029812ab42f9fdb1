// Loading SQLite is half of the time that a database takes to open, and needs no name of a file. So
// whoever sees one coming starts the engine's worker ahead, and the engine takes it from here.

declare global {
  interface Window {
    /** Lies here since the document's own script shares no module with the page. */
    __TOVANE_SPARE_WORKER__?: Worker | undefined;
  }
}

/** A worker holds megabytes, and the database that it was meant for may never be opened. */
const keptMs = 60_000;

/** Starts a worker for the next database of this window, unless one is waiting. */
export function keepSpareWorker(start: () => Worker) {
  if (window.__TOVANE_SPARE_WORKER__) return;
  const worker = start();
  window.__TOVANE_SPARE_WORKER__ = worker;
  const drop = () => {
    if (window.__TOVANE_SPARE_WORKER__ === worker) takeSpareWorker()?.terminate();
  };
  // All that it can say by itself is that it could not load; a later one may have a better line.
  worker.onmessage = drop;
  worker.onerror = drop;
  setTimeout(drop, keptMs);
}

export function takeSpareWorker(): Worker | undefined {
  const worker = window.__TOVANE_SPARE_WORKER__;
  window.__TOVANE_SPARE_WORKER__ = undefined;
  return worker;
}
