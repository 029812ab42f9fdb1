/** Whether no element has the keyboard, as after the focused one was removed. */
export function isFocusNowhere(): boolean {
  return document.activeElement === null || document.activeElement === document.body;
}
