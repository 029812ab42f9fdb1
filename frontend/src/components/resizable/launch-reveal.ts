/*
 * Moves the sidebar in from the left once the page is uncovered, and marks the root element when
 * that is over. `start` hides everything and tries on the next frame and again on each reveal
 * event; the first try that finds the page uncovered shows a clone and slides it in. Both the end
 * of the slide and a fallback timer lead to `finish`, which restores the real content. Listeners,
 * frames and timers are registered with one set of disposers, which `finish` disposes of.
 */
import { Disposers } from "#shared/runtime/ground/stores/disposers.ts";
import { isBootBlocking, sidebarRevealCheckEvent } from "./boot-cover.ts";

const slideMs = 380;
const curve = "cubic-bezier(0.22, 1, 0.36, 1)";
/** The page may stay covered for ever when its start fails. */
const patienceMs = 2000;

/** Once per page: no later panel slides in. */
export function isLaunchRevealComplete(): boolean {
  return document.documentElement.dataset.sidebarLaunchReveal === "complete";
}

/**
 * Slides the sidebar in when the page is first uncovered. A picture of its content moves in its
 * place, since the content itself may still be busy.
 */
export class LaunchReveal {
  /**
   * True until a slide has begun or the reveal has finished; later attempts then do nothing.
   */
  private isPending = true;
  private readonly disposers = new Disposers();

  constructor(
    private readonly inner: HTMLElement,
    private readonly snapshot: HTMLElement,
  ) {}

  start() {
    setStyle(this.inner, { transition: "none", transform: "translateX(-100%)" });
    setStyle(this.content, { opacity: "0", zIndex: "2" });
    setStyle(this.snapshot, { opacity: "0" });

    const attempt = () => this.attempt();
    window.addEventListener(sidebarRevealCheckEvent, attempt);
    this.disposers.add(() => window.removeEventListener(sidebarRevealCheckEvent, attempt));
    this.onNextFrame(attempt);
    // Counted from the start, not from the uncovering: a slide begun at 2000 ms still has its 380
    // ms.
    this.after(slideMs + patienceMs, () => this.finish());
  }

  finish() {
    this.disposers.dispose();
    this.isPending = false;
    // Empty strings remove the inline values, so the style sheets apply again.
    setStyle(this.inner, { transition: "", transform: "" });
    setStyle(this.content, { transition: "", opacity: "", zIndex: "" });
    setStyle(this.snapshot, { transition: "", opacity: "0" });
    this.snapshot.replaceChildren();
    document.documentElement.dataset.sidebarLaunchReveal = "complete";
  }

  private attempt() {
    if (!this.isPending || isBootBlocking()) return;
    // Cleared before the frame is requested, so that a second event in between cannot start
    // another slide.
    this.isPending = false;
    this.takeSnapshot();
    // The picture is in the document, still transparent, one frame before its transition begins.
    this.onNextFrame(() => {
      setStyle(this.inner, { transition: `transform ${slideMs}ms ${curve}`, transform: "none" });
      setStyle(this.snapshot, { transition: `opacity 240ms ${curve} 70ms`, opacity: "1" });
      this.after(slideMs + 40, () => this.finish());
    });
  }

  private takeSnapshot() {
    const copy = this.content?.cloneNode(true);
    if (!(copy instanceof HTMLElement)) return;
    // A clone repeats every id, which must stay unique in the document. `querySelectorAll` leaves
    // out the root of the clone, so it is listed separately.
    for (const element of [copy, ...copy.querySelectorAll("[id]")]) element.removeAttribute("id");
    copy.setAttribute("aria-hidden", "true");
    // The clone has copied the inline opacity of 0 that `start` gave the content.
    copy.style.opacity = "1";
    this.snapshot.replaceChildren(copy);
  }

  private get content(): HTMLElement | null {
    // Null when the snapshot is the last child or there is none; `setStyle` and `takeSnapshot`
    // both accept that.
    const last = this.inner.lastElementChild;
    return last instanceof HTMLElement && last !== this.snapshot ? last : null;
  }

  private onNextFrame(run: () => void) {
    const frame = requestAnimationFrame(run);
    this.disposers.add(() => cancelAnimationFrame(frame));
  }

  private after(delayMs: number, run: () => void) {
    const timer = setTimeout(run, delayMs);
    this.disposers.add(() => clearTimeout(timer));
  }
}

function setStyle(element: HTMLElement | null, style: Partial<CSSStyleDeclaration>) {
  if (element) Object.assign(element.style, style);
}
