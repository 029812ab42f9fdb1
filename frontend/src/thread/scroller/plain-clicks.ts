import type { Disposer } from "#shared/runtime/ground/stores/disposers.ts";

/** The first click of a double click looks like any other. */
const doubleClickMs = 400;

/** Tells whether text has been selected in an element since this was called. A click need not clear an old selection. */
export function watchSelection(element: Element): () => boolean {
  const ends = () => {
    const { anchorNode, anchorOffset, focusNode, focusOffset } = getSelection() ?? {};
    return [anchorNode, anchorOffset, focusNode, focusOffset];
  };
  const before = ends();
  return () => {
    const selection = getSelection();
    if (!selection || selection.isCollapsed || !element.contains(selection.anchorNode))
      return false;
    return ends().some((end, index) => end !== before[index]);
  };
}

/** Reports the clicks in an element that are no part of selecting text, and not on what `except` matches. */
export function onPlainClick(box: HTMLElement, except: string, listener: () => void): Disposer {
  const listening = new AbortController();
  const options = { signal: listening.signal, capture: true };
  let hasSelected = () => false;
  let timer: ReturnType<typeof setTimeout> | undefined;

  const onPress = () => {
    clearTimeout(timer);
    hasSelected = watchSelection(box);
  };
  const onClick = (event: MouseEvent) => {
    const target = event.target as Element;
    if (event.detail > 1 || hasSelected() || target.closest(except)) return;
    if (!target.closest("[data-selectable]")) return listener();
    timer = setTimeout(listener, doubleClickMs);
  };
  box.addEventListener("pointerdown", onPress, options);
  box.addEventListener("click", onClick, options);
  return () => {
    listening.abort();
    clearTimeout(timer);
  };
}
