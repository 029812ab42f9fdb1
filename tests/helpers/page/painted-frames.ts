import type { Page } from "playwright-core";
import { transcript } from "./thread-pane.ts";

export interface PaintedRow {
  /** The same for as long as the row has its element. */
  id: number;
  text: string;
  isQuestion: boolean;
  /** From the top of the view. */
  top: number;
  bottom: number;
}

export interface PaintedFrame {
  isShown: boolean;
  scrollTop: number;
  height: number;
  /** How far the view is from the end of what there is to scroll, and the last drawn row from the message box. */
  toEnd: number;
  roomBelow: number;
  rows: PaintedRow[];
}

declare global {
  interface Window {
    paintedFrames: PaintedFrame[];
  }
}

/**
 * Runs in the page, and notes every frame of the shown transcript as it is painted. A task after the
 * frame would see what has come since, so it is read as the last thing before the paint: by the observer
 * of an element that lies deeper than any other, and is resized by another observer's call.
 */
function recordInPage() {
  const ids = new WeakMap<Element, number>();
  let nextId = 0;
  const read = () => {
    const log = document.querySelector("[data-tab-id][aria-hidden=false] [role=log]");
    const elements = [...(log?.querySelectorAll<HTMLElement>("[data-row]") ?? [])];
    if (!log || elements.length === 0) return;
    const view = log.getBoundingClientRect();
    const box = [...(log.closest("[data-tab-id]")?.querySelectorAll("form") ?? [])].at(-1);
    const boxTop = (box?.getBoundingClientRect().top ?? view.bottom) - view.top;
    const rows = elements.map((row) => {
      if (!ids.has(row)) ids.set(row, nextId++);
      const { top, bottom } = row.getBoundingClientRect();
      return {
        id: ids.get(row) as number,
        text: row.textContent.slice(0, 40),
        isQuestion: row.dataset.row === "user",
        top: top - view.top,
        bottom: bottom - view.top,
      };
    });
    window.paintedFrames.push({
      isShown: log.checkVisibility({ opacityProperty: true, visibilityProperty: true }),
      scrollTop: log.scrollTop,
      height: view.height,
      toEnd: log.scrollHeight - log.clientHeight - log.scrollTop,
      roomBelow: boxTop - Number(rows.at(-1)?.bottom),
      rows,
    });
  };

  const outer = document.createElement("div");
  let inner = outer;
  for (let depth = 0; depth < 80; depth++) inner = inner.appendChild(document.createElement("div"));
  outer.style.cssText = "position: fixed; width: 1px; height: 1px; visibility: hidden";
  inner.style.cssText = "width: 1px; height: 1px";
  const resize = ({ style }: HTMLElement) => {
    style.width = style.width === "1px" ? "2px" : "1px";
  };
  new ResizeObserver(() => resize(inner)).observe(outer);
  new ResizeObserver(read).observe(inner);
  requestAnimationFrame(function next() {
    if (!outer.isConnected) document.body?.append(outer);
    resize(outer);
    requestAnimationFrame(next);
  });
  window.paintedFrames = [];
}

/** From now on, also after a reload. */
export async function recordFrames(page: Page) {
  await page.addInitScript(recordInPage);
  await page.evaluate(recordInPage);
}

/** The frames since the last call, after so many more have been painted. */
export function takeFrames(page: Page, more = 2): Promise<PaintedFrame[]> {
  return page.evaluate(async (count) => {
    for (let frame = 0; frame <= count; frame++) await new Promise(requestAnimationFrame);
    return window.paintedFrames.splice(0);
  }, more);
}

/** The last frame before an action, and all from then on. */
export async function framesOf(page: Page, act: () => Promise<unknown>): Promise<PaintedFrame[]> {
  const before = (await takeFrames(page)).slice(-1);
  await act();
  return [...before, ...(await takeFrames(page, 3))];
}

/** Waits until the glide of a wheel or a key is over. */
export function untilAtRest(page: Page): Promise<void> {
  return transcript(page).evaluate(async (log) => {
    let top = log.scrollTop;
    for (let still = 0, since = performance.now(); still < 6 || performance.now() - since < 100; ) {
      await new Promise(requestAnimationFrame);
      if (log.scrollTop === top) still++;
      else [top, still, since] = [log.scrollTop, 0, performance.now()];
    }
  });
}

/** The rows of answers that can be read in the first of some frames, below the question on top. */
export function rowsInView([frame]: PaintedFrame[]): PaintedRow[] {
  const { rows, height } = frame as PaintedFrame;
  return rows.filter(({ isQuestion, top, bottom }) => !isQuestion && bottom > 128 && top < height);
}

/** The most that any of some rows is away from its place in the first frame; infinite if one is gone. */
export function drift(frames: PaintedFrame[], rows: PaintedRow[]): number {
  if (rows.length === 0 || frames.length < 2) throw new Error("There is nothing to compare");
  const moves = frames.flatMap((frame) =>
    rows.map(({ id, top }) => (frame.rows.find((row) => row.id === id)?.top ?? Infinity) - top),
  );
  return Math.max(...moves.map(Math.abs));
}

/** The frames that do not show the end, clear of the message box. */
export function offTheEnd(frames: PaintedFrame[]) {
  if (frames.length === 0) throw new Error("No frame was painted");
  return frames
    .filter(({ toEnd, roomBelow }) => toEnd > 1 || roomBelow < 0)
    .map(({ toEnd, roomBelow }) => ({ toEnd, roomBelow }));
}

/** Turns the wheel over the transcript, and waits until that has had its effect. */
export async function turnWheel(page: Page, deltaY: number) {
  const box = await transcript(page).boundingBox();
  await page.mouse.move(Number(box?.x) + 12, Number(box?.y) + 200);
  await page.mouse.wheel(0, deltaY);
  await untilAtRest(page);
}
