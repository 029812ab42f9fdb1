/**
 * Many pages enter a field as they open. That would take the keyboard from whoever writes around this one, so it waits for the
 * answer of the page there, of the same type.
 */
export function askForCaret(type: string) {
  const { focus } = HTMLElement.prototype;
  let enter: (() => void) | undefined;
  HTMLElement.prototype.focus = function (options) {
    enter = () => focus.call(this, options);
    if (document.hasFocus()) enter();
    else parent.postMessage({ type }, "*");
  };
  addEventListener("message", ({ data, source }) => {
    if (source === parent && data?.type === type) enter?.();
  });
}
