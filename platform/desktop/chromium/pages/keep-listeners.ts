/**
 * Runs first in a world beside that of the page. A page that is written anew by `document.open`, as the texts of many
 * editors are, loses all that listens in it, and would keep its keys and presses to itself.
 */
export function keepListeners() {
  const { addEventListener: add, removeEventListener: remove } = EventTarget.prototype;
  type Listener = Parameters<typeof add>;
  for (const target of [window, document]) {
    let kept: Listener[] = [];
    const removeEventListener = (...removed: Listener) => {
      kept = kept.filter(([type, listener]) => type !== removed[0] || listener !== removed[1]);
      remove.apply(target, removed);
    };
    const addEventListener = (...listener: Listener) => {
      const [, , options] = listener;
      if (typeof options !== "object" || !options.once) kept.push(listener);
      add.apply(target, listener);
    };
    Object.assign(target, { addEventListener, removeEventListener });
    // Whoever listens still is not added twice.
    const addAgain = () => {
      for (const listener of kept) add.apply(target, listener);
    };
    new MutationObserver(addAgain).observe(document, { childList: true });
  }
}
