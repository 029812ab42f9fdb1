import { reaction } from "mobx";
import type { Disposer } from "../../../ground/stores/disposers.ts";

/** Tells true once a condition has held for a while, and false when it ends or is no longer watched. */
export function whileLasting(
  condition: () => boolean,
  delayMs: number,
  tell: (hasLasted: boolean) => void,
): Disposer {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const restart = (holds: boolean) => {
    clearTimeout(timer);
    tell(false);
    if (holds) timer = setTimeout(() => tell(true), delayMs);
  };
  const stop = reaction(condition, restart, { fireImmediately: true });
  return () => {
    stop();
    restart(false);
  };
}
