import { useEffect, useEffectEvent } from "react";
import { ReconnectBackoff } from "#shared/runtime/ground/realtime/reconnect-backoff.ts";

/** Loads at once, and again and again while something is still missing; without a wait when the network is back. */
export function useLoadUntilThere(isMissing: boolean, load: () => Promise<void>) {
  const loadOnce = useEffectEvent(load);

  useEffect(() => {
    if (!isMissing) return;
    const backoff = new ReconnectBackoff({ maxDelay: 10_000 });
    let isWanted = true;
    const tryNow = async () => {
      await loadOnce();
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
  }, [isMissing]);
}
