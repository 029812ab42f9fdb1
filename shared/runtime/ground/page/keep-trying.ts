import { ReconnectBackoff } from "../realtime/reconnect-backoff.ts";
import type { Disposer } from "../stores/disposers.ts";

/** Tries at once, and again and again until it is told to end; without a wait when the network is back. */
export function keepTrying(run: () => Promise<void>): Disposer {
  const backoff = new ReconnectBackoff({ maxDelay: 10_000 });
  let isWanted = true;
  const tryNow = async () => {
    await run();
    if (isWanted) backoff.schedule(tryNow);
  };
  const onOnline = () => {
    backoff.reset();
    void tryNow();
  };
  void tryNow();
  window.addEventListener("online", onOnline);
  return () => {
    isWanted = false;
    backoff.cancel();
    window.removeEventListener("online", onOnline);
  };
}
