import { useEffect } from "react";
import { runtime } from "../runtime.ts";

/** A page that waits for its database is idle too, and has more urgent files to fetch. */
const startMs = 1000;
/** One that is never idle needs them as much. */
const latestMs = 2000;

/**
 * Has code fetched once the start is over, so that its first use waits for no download and needs no
 * connection. For an observer. It waits for a connection itself: a browser remembers a download that has
 * failed, until the next page.
 */
export function useFetchAhead(fetchCode: () => void) {
  const mayFetch = runtime.session.canAccessApp && runtime.server.reachable;
  useEffect(() => {
    if (!mayFetch) return;
    const fetchNow = () => void (navigator.onLine && fetchCode());
    const timer = setTimeout(() => {
      if ("requestIdleCallback" in window) requestIdleCallback(fetchNow, { timeout: latestMs });
      else fetchNow();
    }, startMs);
    return () => clearTimeout(timer);
  }, [mayFetch, fetchCode]);
}
