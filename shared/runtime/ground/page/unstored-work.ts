import { reaction } from "mobx";
import type { AppRuntime } from "../../app-runtime.ts";
import type { Disposer } from "../stores/disposers.ts";

type User = Pick<AppRuntime, "env" | "session">;

/** What this window has now, and how it is called. Each resolves once it is stored, or given up. */
const own = new Map<Promise<void>, (() => string) | undefined>();

export function hasUnstoredWork(): boolean {
  return own.size > 0;
}

/** For the questions before a page goes. */
export function namesOfUnstoredWork(): string[] {
  return [...own.values()].flatMap((nameOf) => nameOf?.() ?? []);
}

/**
 * Tells all windows of the user while this one has something that a reload would lose: nothing but the page keeps it.
 * Uploads need no name, as each of their files is listed by its own.
 */
export function tellOfUnstoredWork(
  user: User,
  hasWork: () => boolean,
  nameOf?: () => string,
): Disposer {
  let release = () => {};
  const stop = reaction(
    hasWork,
    (isThere) => {
      release();
      if (!isThere) return;
      const over = new Promise<void>((resolve) => {
        release = resolve;
      });
      own.set(over, nameOf);
      void over.then(() => own.delete(over));
      // A lock goes with its window, however that ends.
      void globalThis.navigator?.locks?.request(lockOf(user), { mode: "shared" }, () => over);
    },
    { fireImmediately: true },
  );
  return () => {
    stop();
    release();
  };
}

/** In all windows of the user. */
export async function countUnstoredWork(user: User): Promise<number> {
  const { held = [] } = await navigator.locks.query();
  return held.filter(({ name }) => name === lockOf(user)).length;
}

function lockOf({ env, session }: User): string {
  return `tovane:${env}:u:${session.user?.id}:unstored`;
}
