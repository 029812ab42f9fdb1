import { buttonOf, pointOnScreen } from "#shared/runtime/computers/live-session/screen-input.ts";
import type { Disposer } from "#shared/runtime/ground/stores/disposers.ts";
import type { LiveSessionInput } from "#shared/types/live-session.ts";

/** Passes on what the pointer does in a viewer, whose canvas shows the screen. */
export function takePointer(
  box: HTMLElement,
  canvas: HTMLCanvasElement,
  send: (input: LiveSessionInput) => void,
): Disposer {
  const listening = new AbortController();
  const options = { signal: listening.signal, passive: false };
  const heldButtons = new Set<number>();
  const placeOf = (event: MouseEvent) =>
    pointOnScreen(event, canvas.getBoundingClientRect(), canvas);

  const sendMouse = (action: "move" | "down" | "up" | "doubleClick", event: MouseEvent) => {
    const { x, y, isOnPicture } = placeOf(event);
    // What has begun on the picture ends wherever the pointer is.
    const isHeld = action === "up" ? heldButtons.delete(event.button) : heldButtons.size > 0;
    const counts = action === "up" ? isHeld : isOnPicture || (action === "move" && isHeld);
    if (!counts) return;
    if (action === "down") heldButtons.add(event.button);
    const button = action === "move" ? undefined : buttonOf(event);
    send({ kind: "mouse", action, x, y, button });
  };
  const scroll = (event: WheelEvent) => {
    event.preventDefault();
    const { x, y, isOnPicture } = placeOf(event);
    const { deltaX, deltaY } = event;
    if (isOnPicture) send({ kind: "scroll", x, y, deltaX, deltaY });
  };

  // From then on the moves and the release come here from outside too.
  box.addEventListener("pointerdown", ({ pointerId }) => box.setPointerCapture(pointerId), options);
  box.addEventListener("mousemove", (event) => sendMouse("move", event), options);
  box.addEventListener("mousedown", (event) => sendMouse("down", event), options);
  box.addEventListener("mouseup", (event) => sendMouse("up", event), options);
  box.addEventListener("dblclick", (event) => sendMouse("doubleClick", event), options);
  box.addEventListener("contextmenu", (event) => event.preventDefault(), options);
  box.addEventListener("wheel", scroll, options);
  return () => listening.abort();
}
