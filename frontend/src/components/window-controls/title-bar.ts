/** Whether a double click was meant for the bar, and not for a control in it. */
export function isTitleBarDoubleClickTarget(target: EventTarget | null): boolean {
  const control = "button, [data-titlebar-doubleclick-ignore=true]";
  return target instanceof Element && !target.closest(control);
}

/** Has the window do what a double click on a title bar does on this system. */
export function actAsTitleBar({ target }: { target: EventTarget | null }) {
  if (isTitleBarDoubleClickTarget(target)) window.tovane?.window?.titleBarDoubleClick?.();
}
