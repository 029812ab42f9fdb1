import { Timer } from "#shared/runtime/ground/stores/timer.ts";
import { prefersStillness } from "../../../components/tokens/motion.ts";
import { edgeFade } from "../strip-metrics.ts";

const settleMs = 150;
/** By then a slot that came or went has its final width, on a busy machine too. */
const followMs = 1000;
/** The sidebar's column takes about as long to open. */
const keepInViewMs = 240;

/** Scrolls a row of chips, and marks its element with what the styles need to know of that. */
export class AreaScroll {
  area: HTMLElement | null = null;
  private hasRevealed = false;
  private readonly settleTimer = new Timer();
  private readonly followTimer = new Timer();
  private revealFrame = 0;
  private keepFrame = 0;

  /** The reference of the element that scrolls. */
  readonly attach = (area: HTMLElement | null) => {
    if (!area) return;
    this.area = area;
    const sizes = new ResizeObserver(() => this.reveal("instant"));
    sizes.observe(area);
    const listening = new AbortController();
    const options = { signal: listening.signal, passive: true };
    area.addEventListener("scroll", this.onScroll, options);
    area.addEventListener("wheel", this.onWheel, options);
    // The chips have other widths, though the area has not.
    area.addEventListener("transitionend", this.onTransitionEnd, options);
    return () => {
      this.area = null;
      sizes.disconnect();
      listening.abort();
      this.settleTimer.stop();
      this.stopRevealing();
    };
  };

  /** And then whenever `follow` is called. */
  revealActive() {
    const glides = this.hasRevealed && !prefersStillness();
    this.hasRevealed = true;
    this.revealSoon(glides ? "smooth" : "instant");
    this.followTimer.restart(followMs, () => this.reveal("instant"));
  }

  /** For when a slot has got another width. */
  readonly follow = () => this.revealSoon("instant");

  /** For while the area changes its width. */
  keepActiveInView() {
    const end = performance.now() + keepInViewMs;
    const keep = () => {
      this.reveal("instant");
      if (performance.now() < end) this.keepFrame = requestAnimationFrame(keep);
    };
    cancelAnimationFrame(this.keepFrame);
    this.keepFrame = requestAnimationFrame(keep);
  }

  /** The user has taken over. */
  readonly stopRevealing = () => {
    this.followTimer.stop();
    cancelAnimationFrame(this.keepFrame);
  };

  /** In the next frame, where the page is laid out anyway, unless the user has taken over by then. */
  private revealSoon(behavior: ScrollBehavior) {
    cancelAnimationFrame(this.revealFrame);
    this.revealFrame = requestAnimationFrame(() => {
      if (this.followTimer.isRunning) this.reveal(behavior);
      else this.markOverflow();
    });
  }

  private reveal(behavior: ScrollBehavior) {
    const { area } = this;
    const chip = area?.querySelector('[data-sort-id][data-active="true"]');
    if (area && chip) {
      const { left, right } = area.getBoundingClientRect();
      const place = chip.getBoundingClientRect();
      const next = chip.nextElementSibling;
      // Behind the last one lies the "+" button alone, if anything, and no fade.
      const isLast = !next?.matches("[data-sort-id]");
      const end = isLast ? (next ?? chip).getBoundingClientRect().right : place.right + edgeFade;
      const pastRight = end - right;
      const pastLeft = left + edgeFade - place.left;
      if (pastRight > 0.5) area.scrollBy({ left: pastRight, behavior });
      else if (pastLeft > 0.5) area.scrollBy({ left: -pastLeft, behavior });
      // A glide ends where the chip lay when it began. Slots that shrink end a scroll with each frame.
      if (behavior === "smooth") area.addEventListener("scrollend", this.follow, { once: true });
    }
    this.markOverflow();
  }

  private readonly markOverflow = () => {
    if (!this.area) return;
    const { scrollLeft, scrollWidth, clientWidth } = this.area;
    this.area.toggleAttribute("data-overflow-left", scrollLeft > 1);
    this.area.toggleAttribute("data-overflow-right", scrollWidth - clientWidth - scrollLeft > 1);
  };

  private readonly onTransitionEnd = ({ propertyName }: TransitionEvent) => {
    if (propertyName === "width") this.follow();
  };

  private readonly onScroll = () => {
    this.markOverflow();
    if (this.area?.hasAttribute("data-scrolling")) this.markScrolling();
  };

  private readonly onWheel = ({ deltaX, deltaY, ctrlKey }: WheelEvent) => {
    const { area } = this;
    if (!area || ctrlKey || area.scrollWidth <= area.clientWidth) return;
    this.stopRevealing();
    // Most mice have only the one wheel.
    if (Math.abs(deltaY) > Math.abs(deltaX)) area.scrollLeft += deltaY;
    this.markScrolling();
  };

  /** Only for the user's own scrolling: a click must not get lost because the strip follows a tab. */
  private markScrolling() {
    this.area?.toggleAttribute("data-scrolling", true);
    this.settleTimer.restart(settleMs, () => this.area?.removeAttribute("data-scrolling"));
  }
}
