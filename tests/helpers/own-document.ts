import { afterAll } from "vitest";

/**
 * The files of a worker share a document, and much of the client listens to it as long as its page lives. So what a
 * file has left there goes with it: else the next one finds the last one's fields, and its keys reach the last one's
 * handlers.
 */
const left: (() => void)[] = [];

for (const target of globalThis.document ? [window as EventTarget, document] : []) {
  const add = target.addEventListener;
  target.addEventListener = (...listener: Parameters<EventTarget["removeEventListener"]>) => {
    add.apply(target, listener);
    left.push(() => target.removeEventListener(...listener));
  };
  left.push(() => {
    target.addEventListener = add;
  });
}

afterAll(() => {
  for (const remove of left) remove();
  globalThis.document?.body.replaceChildren();
});
