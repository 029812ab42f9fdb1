/**
 * A long removal for `hourly`: each call goes on to the next `yield`, so that others get their turn in between. The answer
 * says whether there is more.
 */
export function inPortions(remove: () => Iterator<unknown>): () => boolean {
  let unfinished: Iterator<unknown> | null = null;
  return () => {
    const removal = unfinished ?? remove();
    // After an error the next hour begins anew.
    unfinished = null;
    if (removal.next().done) return false;
    unfinished = removal;
    return true;
  };
}
