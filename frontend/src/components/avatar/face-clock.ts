/** The share of its cycle for which a face's eyes stay open. */
export const eyesOpenShare = 0.92;

const glowStepMs = 240;
const blinkStepMs = 60;

interface Blinks {
  cycleMs: number;
  startMs: number;
}

const faces = new Map<Element, Blinks>();
let timer: ReturnType<typeof setTimeout> | undefined;

/**
 * Moves the paused animations of a face on, until the answer is called. Running ones, even stepped ones, wake
 * the browser for every frame, all day. This clock draws all faces together, four times a second and faster
 * only during a blink, and stands still in a hidden page.
 */
export function animateFace(face: Element, blinks: Blinks): () => void {
  faces.set(face, blinks);
  document.addEventListener("visibilitychange", tick);
  timer ??= setTimeout(tick, glowStepMs);
  return () => {
    faces.delete(face);
    if (faces.size > 0) return;
    document.removeEventListener("visibilitychange", tick);
    stop();
  };
}

/** When a face next looks different enough to be drawn. All such times lie on one grid. */
export function nextFrameAt(now: number, { cycleMs, startMs }: Blinks): number {
  const untilBlink = eyesOpenShare * cycleMs - ((now + startMs) % cycleMs);
  return Math.min(
    stepAfter(now, glowStepMs),
    stepAfter(now + Math.max(0, untilBlink), blinkStepMs),
  );
}

function stepAfter(time: number, stepMs: number): number {
  return (Math.floor(time / stepMs) + 1) * stepMs;
}

function stop() {
  clearTimeout(timer);
  timer = undefined;
}

function tick() {
  stop();
  if (document.hidden) return;

  // A timer may come a little early.
  const now = performance.now() + 2;
  let next = stepAfter(now, glowStepMs);
  const animations: Animation[] = [];
  for (const [face, blinks] of faces) {
    if (!face.checkVisibility({ visibilityProperty: true })) continue;
    // The animations of the gaze are transitions, and run by themselves.
    const own = face.getAnimations({ subtree: true }).filter((one) => one.playState === "paused");
    animations.push(...own);
    if (own.length > 0) next = Math.min(next, nextFrameAt(now, blinks));
  }
  // Only after all reading, which would else work out the styles again for each face.
  for (const animation of animations) animation.currentTime = now;
  timer = setTimeout(tick, next - performance.now());
}
