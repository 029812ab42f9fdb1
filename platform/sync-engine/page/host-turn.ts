import { OwnHost } from "./own-host.ts";

/** By then the window itself has started, and nobody waits for what it does besides. */
const prepareAfterMs = 3_000;

/** Waits for the lock of a file, and lets this window host it until `host` is done. */
export async function hostInTurn(
  name: string,
  signal: AbortSignal,
  host: (worker: OwnHost) => Promise<void>,
): Promise<void> {
  // Mostly nobody has the file yet, so the worker begins to load before the answer is here.
  const worker = new OwnHost();
  const hasHosted = await navigator.locks.request(name, { ifAvailable: true }, async (lock) => {
    if (lock) await host(worker);
    return lock !== null;
  });
  if (hasHosted) return;
  worker.end();
  await waitInLine(name, signal, host);
}

/** The window that is next in line has its worker ready: loading SQLite takes longest of a takeover. */
async function waitInLine(
  name: string,
  signal: AbortSignal,
  host: (worker: OwnHost) => Promise<void>,
) {
  let hosting: Promise<void> | undefined;
  await navigator.locks.request(`${name} next`, { signal }, async () => {
    let worker: OwnHost | undefined;
    const preparation = setTimeout(() => {
      worker = new OwnHost();
    }, prepareAfterMs);
    await new Promise<void>((leaveLine) => {
      hosting = navigator.locks.request(name, { signal }, () => {
        leaveLine();
        worker ??= new OwnHost();
        return host(worker);
      });
      hosting.catch(() => worker?.end()).finally(leaveLine);
    });
    clearTimeout(preparation);
  });
  await hosting;
}
