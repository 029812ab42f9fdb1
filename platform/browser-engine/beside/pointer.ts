import type { Press } from "#shared/types/browser-engine.ts";
import type { FieldTeller } from "./watch-page.ts";

/** What came of a press: "frame" when it belongs to the page that lies there, null when there is nothing. */
export type PressOutcome = "pressed" | "frame" | null;

/**
 * Presses what lies there, as a user would. No real press is made: that would take the keyboard from the page in which
 * the user writes.
 */
export function pressAt(x: number, y: number, { button, count }: Press): PressOutcome {
  let target = document.elementFromPoint(x, y);
  while (target?.shadowRoot) {
    const inner = target.shadowRoot.elementFromPoint(x, y);
    if (!inner || inner === target) break;
    target = inner;
  }
  if (!target) return null;
  if (target.matches("iframe, frame, object, embed")) return "frame";

  const code = button === "right" ? 2 : 0;
  const place = {
    clientX: x,
    clientY: y,
    screenX: screenX + x,
    screenY: screenY + y,
    view: window,
  };
  const shared = { ...place, bubbles: true, cancelable: true, composed: true, button: code };
  const pointer = { ...shared, pointerId: 1, pointerType: "mouse", isPrimary: true };
  const tell = (event: Event) => target.dispatchEvent(event);
  const { tellFocus } = globalThis as FieldTeller;
  for (const type of ["pointerover", "pointermove"])
    tell(new PointerEvent(type, { ...pointer, button: -1 }));
  for (const type of ["mouseover", "mousemove"]) tell(new MouseEvent(type, shared));
  for (let detail = 1; detail <= count; detail++) {
    const buttons = code === 2 ? 2 : 1;
    tell(new PointerEvent("pointerdown", { ...pointer, buttons }));
    if (tell(new MouseEvent("mousedown", { ...shared, buttons, detail }))) {
      let next: Element | null = target.closest("label")?.control ?? target;
      const canFocus = (element: Element | null) => {
        (element as HTMLElement | null)?.focus?.({ preventScroll: true });
        return !element || (element.getRootNode() as Document).activeElement === element;
      };
      while (!canFocus(next)) next = (next as Element).parentElement;
      if (next?.matches("input, textarea"))
        getSelection()?.modify("move", "forward", "documentboundary");
      if (!next) (document.activeElement as HTMLElement | null)?.blur?.();
    }
    tellFocus?.();
    tell(new PointerEvent("pointerup", pointer));
    tell(new MouseEvent("mouseup", { ...shared, detail }));
    if (code === 2) tell(new PointerEvent("contextmenu", { ...pointer, detail }));
    else tell(new PointerEvent("click", { ...pointer, detail }));
  }
  if (count > 1) tell(new MouseEvent("dblclick", { ...shared, detail: count }));
  tellFocus?.();
  return "pressed";
}

/** Answers false for a page that is seen, which hears of the real pointer. Another one would keep that back. */
export function hoverUnseen(x: number, y: number): boolean {
  if (document.visibilityState === "visible") return false;
  const target = document.elementFromPoint(x, y);
  if (!target) return true;
  const place = { clientX: x, clientY: y, view: window, composed: true };
  for (const type of ["over", "enter", "move"]) {
    const options = { ...place, bubbles: type !== "enter", cancelable: true };
    target.dispatchEvent(new PointerEvent(`pointer${type}`, { ...options, pointerType: "mouse" }));
    target.dispatchEvent(new MouseEvent(`mouse${type}`, options));
  }
  return true;
}

/** Draws what lies at one place to another one of the same document. */
export async function dragBetween(from: { x: number; y: number }, to: { x: number; y: number }) {
  const source = document.elementFromPoint(from.x, from.y);
  if (!source) return false;
  const place = (x: number, y: number) => ({
    clientX: x,
    clientY: y,
    view: window,
    bubbles: true,
    cancelable: true,
    composed: true,
  });
  const fire = (target: Element, type: string, x: number, y: number, buttons = 1) => {
    const options = { ...place(x, y), buttons };
    const pointer = { ...options, pointerId: 1, pointerType: "mouse", isPrimary: true };
    target.dispatchEvent(new PointerEvent(`pointer${type}`, pointer));
    return target.dispatchEvent(new MouseEvent(`mouse${type}`, options));
  };
  const isFree = fire(source, "down", from.x, from.y);
  const draggable = source.closest<HTMLElement>("[draggable=true], a[href], img");
  const dataTransfer = new DataTransfer();
  const drag = (target: Element, type: string, x: number, y: number) =>
    target.dispatchEvent(new DragEvent(type, { ...place(x, y), dataTransfer }));
  const isDragged = isFree && draggable !== null && drag(draggable, "dragstart", from.x, from.y);

  const steps = 8;
  let last = source;
  let mayDrop = false;
  for (let step = 1; step <= steps; step++) {
    const x = from.x + ((to.x - from.x) * step) / steps;
    const y = from.y + ((to.y - from.y) * step) / steps;
    const target = document.elementFromPoint(x, y) ?? last;
    if (isDragged) {
      if (target !== last) {
        drag(target, "dragenter", x, y);
        drag(last, "dragleave", x, y);
      }
      // By this a page says that it takes what is dragged.
      mayDrop = !drag(target, "dragover", x, y);
    } else {
      fire(target, "move", x, y);
    }
    last = target;
    // Pages often go by what they have drawn last.
    await new Promise((resolve) => setTimeout(resolve, 16));
  }
  if (isDragged && mayDrop) drag(last, "drop", to.x, to.y);
  if (isDragged) drag(draggable, "dragend", to.x, to.y);
  else fire(last, "up", to.x, to.y, 0);
  return true;
}

export function holdsPoint(x: number, y: number): boolean {
  return x >= 0 && y >= 0 && x < innerWidth && y < innerHeight;
}
