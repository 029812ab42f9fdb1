/** For a control whose work is done: the keys of the page act again. */
export function leaveFocus() {
  if (document.activeElement instanceof HTMLElement) document.activeElement.blur();
}
