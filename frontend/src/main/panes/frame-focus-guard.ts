import { type FocusPlace, focusPlace, returnFocusTo } from "#shared/runtime/ground/page/focus.ts";

/** A shell may ask for one, as for `sudo`. */
const secretFields = "[data-secret], [type=password], [data-own-keys=shell] textarea";

/** A busy machine may take as long from one event of a step to the next. */
const longestStepMs = 300;

/**
 * A document in a frame can take the keyboard by itself, and with it the rest of a password. From the field of a secret only
 * a press in the frame leads there, or Tab, or the page itself. From all others it may go: programs that read the screen
 * aloud lead their users into a frame without any of these.
 */
export function installFrameFocusGuard() {
  let left: { place: FocusPlace; at: number } | null = null;
  let tabAt = Number.NEGATIVE_INFINITY;
  let below: EventTarget | null = null;
  const keptOut = new Set<HTMLIFrameElement>();
  const letIn = () => {
    for (const frame of keptOut) frame.inert = false;
    keptOut.clear();
  };
  document.addEventListener("pointerover", ({ target }) => {
    below = target;
  });
  document.addEventListener("pointerout", ({ relatedTarget }) => {
    if (!relatedTarget) below = null;
  });
  document.addEventListener("pointermove", ({ clientX, clientY }) => {
    if (keptOut.size === 0) return;
    letIn();
    below = document.elementFromPoint(clientX, clientY);
  });
  const noteTab = ({ key, timeStamp }: KeyboardEvent) => {
    if (key !== "Tab") return;
    tabAt = timeStamp;
    letIn();
  };
  document.addEventListener("keydown", noteTab, true);
  document.addEventListener("focusout", ({ target, timeStamp: at }) => {
    const isSecret = target instanceof Element && target.matches(secretFields);
    left = isSecret ? { place: focusPlace(target), at } : null;
  });
  document.addEventListener("focusin", () => {
    left = null;
  });
  window.addEventListener("blur", ({ timeStamp }) => {
    const { activeElement: frame } = document;
    const field = left;
    if (!field || !(frame instanceof HTMLIFrameElement) || frame === below) return;
    const isStep = timeStamp - tabAt < longestStepMs || timeStamp - field.at > longestStepMs;
    // Of a finger on a frame the page hears nothing.
    if (isStep || matchMedia("(any-pointer: coarse)").matches) return;
    setTimeout(() => {
      // The page has led there: only then does the frame itself tell of its focus.
      if (left !== field) return;
      // Else it could take the keyboard again and again.
      frame.inert = true;
      keptOut.add(frame);
      setTimeout(() => returnFocusTo(field.place));
    });
  });
}
