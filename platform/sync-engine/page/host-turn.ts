import { OwnHost } from "./own-host.ts";

/** By then the window itself has started, and nobody waits for what it does besides. */
const prepareAfterMs = 3_000;

/**
 * Waits for the lock of a file and lets this window host it until `host` is done. The window that is next
 * in line has its worker ready: loading SQLite takes longer than all the rest of a takeover.
 */
export async function hostInTurn(
  name: string,
  signal: AbortSignal,
  host: (worker: OwnHost) => Promise<void>,
): Promise<void> {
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
