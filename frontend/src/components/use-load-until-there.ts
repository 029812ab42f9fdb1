import { useEffect, useEffectEvent } from "react";
import { keepTrying } from "#shared/runtime/ground/page/keep-trying.ts";

/** Loads at once, and again and again while something is still missing; without a wait when the network is back. */
export function useLoadUntilThere(isMissing: boolean, load: () => Promise<void>) {
  const loadOnce = useEffectEvent(load);

  useEffect(() => (isMissing ? keepTrying(() => loadOnce()) : undefined), [isMissing]);
}
