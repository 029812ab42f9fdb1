import { createAtom } from "mobx";

let timer: ReturnType<typeof setInterval>;

const minute = createAtom(
  "minute",
  () => {
    timer = setInterval(() => minute.reportChanged(), 60_000);
  },
  () => clearInterval(timer),
);

/** The time. An observer that reads it runs again once a minute. */
export function nowByTheMinute(): number {
  minute.reportObserved();
  return Date.now();
}
