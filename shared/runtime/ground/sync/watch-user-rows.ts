import { compareStructural, reaction, runInAction } from "mobx";
import type { Maybe, Query } from "../../../sync/queries/sql.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import type { OnRows } from "../db/query.ts";
import type { Disposer } from "../stores/disposers.ts";

/**
 * Follows a query in whichever space is open, as whoever is signed in. `forget` runs at each change of
 * either, so that the rows of the one before are not shown until the new ones come.
 */
export function watchUserRows(
  { db, session, space }: AppRuntime,
  select: (spaceId: Maybe, userId: Maybe) => Query,
  { onRows, forget }: { onRows: OnRows; forget(): void },
): Disposer {
  let stopWatch: Disposer | undefined;
  const stopFollowing = reaction(
    () => [space.currentSpaceId, session.user?.id],
    ([spaceId, userId]) => {
      stopWatch?.();
      forget();
      const [sql, params] = select(spaceId, userId);
      stopWatch = sql === null ? undefined : db.watchRows(sql, params, onRows, runInAction);
    },
    { fireImmediately: true, equals: compareStructural },
  );
  return () => {
    stopFollowing();
    stopWatch?.();
    runInAction(forget);
  };
}
