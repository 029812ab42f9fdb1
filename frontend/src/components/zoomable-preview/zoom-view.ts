import { isRecord } from "#shared/json.ts";

export interface ZoomView {
  scale: number;
  tx: number;
  ty: number;
}

export interface Point {
  x: number;
  y: number;
}

export interface Size {
  width: number;
  height: number;
}

/** What the user did, on the container or in its frame. Without a point, it is at the centre. */
export type Gesture =
  | { type: "zoom"; factor: number; at?: Point }
  | { type: "toggle"; at: Point }
  | { type: "pan"; by: Point }
  | { type: "reset" };

export const unzoomed: ZoomView = { scale: 1, tx: 0, ty: 0 };

const maxScale = 8;
const keyStep = 1.25;

/** Points are offsets from the centre of the container. */
export function applyGesture(view: ZoomView, gesture: Gesture, size: Size): ZoomView {
  switch (gesture.type) {
    case "reset":
      return unzoomed;
    case "zoom":
      return zoom(view, gesture.factor, gesture.at ?? { x: 0, y: 0 }, size);
    case "toggle":
      return view.scale > 1 ? unzoomed : zoom(view, 2, gesture.at, size);
    case "pan":
      if (view.scale === 1) return view;
      return covering({ ...view, tx: view.tx + gesture.by.x, ty: view.ty + gesture.by.y }, size);
  }
}

export function wheelZoom(deltaY: number, at: Point): Gesture {
  return { type: "zoom", factor: Math.exp(-clamp(deltaY, -50, 50) * 0.0125), at };
}

/** For a key that is pressed with Command or Control. */
export function keyGesture(key: unknown): Gesture | null {
  if (key === "=" || key === "+") return { type: "zoom", factor: keyStep };
  if (key === "-" || key === "_") return { type: "zoom", factor: 1 / keyStep };
  return key === "0" ? { type: "reset" } : null;
}

/** A frame's page is anyone's code, and one number that is none would leave the preview empty. */
export function frameGesture(
  message: unknown,
  toOffset: (inFrame: Point) => Point,
): Gesture | null {
  if (!isRecord(message)) return null;
  const { type, clientX, clientY, deltaX = 0, deltaY = 0 } = message;
  if (type === "tovane-preview-zoom-key") return keyGesture(message.key);
  if (type === "tovane-preview-wheel") {
    return isNumber(deltaX) && isNumber(deltaY)
      ? { type: "pan", by: { x: -deltaX, y: -deltaY } }
      : null;
  }
  if (!isNumber(clientX) || !isNumber(clientY)) return null;
  const at = toOffset({ x: clientX, y: clientY });
  if (!isNumber(at.x) || !isNumber(at.y)) return null;
  if (type === "tovane-preview-zoom") return isNumber(deltaY) ? wheelZoom(deltaY, at) : null;
  return type === "tovane-preview-zoom-dblclick" ? { type: "toggle", at } : null;
}

/** What lies at the point stays there. */
function zoom(view: ZoomView, factor: number, { x, y }: Point, size: Size): ZoomView {
  const scale = clamp(view.scale * factor, 1, maxScale);
  if (scale === view.scale) return view;
  if (scale === 1) return unzoomed;
  const ratio = scale / view.scale;
  return covering({ scale, tx: x - (x - view.tx) * ratio, ty: y - (y - view.ty) * ratio }, size);
}

/** The content is never moved so far that the container shows behind it. */
function covering({ scale, tx, ty }: ZoomView, { width, height }: Size): ZoomView {
  const slackX = ((scale - 1) * width) / 2;
  const slackY = ((scale - 1) * height) / 2;
  return { scale, tx: clamp(tx, -slackX, slackX), ty: clamp(ty, -slackY, slackY) };
}

function clamp(value: number, least: number, most: number): number {
  return Math.min(most, Math.max(least, value));
}

function isNumber(value: unknown): value is number {
  return Number.isFinite(value);
}
