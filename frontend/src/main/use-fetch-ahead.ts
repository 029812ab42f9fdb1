import { useEffect } from "react";
import { whenIdle } from "#shared/runtime/ground/page/when-idle.ts";
import { runtime } from "../runtime.ts";

/**
 * Has code fetched once the start is over, so that its first use waits for no download and needs no
 * connection. For an observer. It waits for a connection itself: a browser remembers a download that has
 * failed, until the next page.
 */
export function useFetchAhead(fetchCode: () => void) {
  const mayFetch = runtime.session.canAccessApp && runtime.server.reachable;
  useEffect(() => {
    if (!mayFetch) return;
    return whenIdle(() => void (runtime.api.hasNetwork && fetchCode()));
  }, [mayFetch, fetchCode]);
}
