import { safeLocalStorage } from "#shared/runtime/ground/storage/page-storage.ts";

export interface ResizeOptions {
  axis: "x" | "y";
  edge: "left" | "right" | "top" | "bottom";
  defaultSize: number;
  minSize: number;
  maxSize: number;
  /** Keeps the size across restarts, for all windows and users of the device. */
  storageKey?: string;
  collapsed: boolean;
  collapsedSize: number;
  /** Dragged below this size, the panel collapses. */
  collapseAt?: number;
  onCollapse?: () => void;
  /** When less than this would be left to the neighbour, that collapses instead. */
  peerCollapseAt?: number;
  onPeerCollapse?: () => void;
  /** What is always left to the neighbour. */
  peerMinSize?: number;
  animated: boolean;
  onResizeStart?: () => void;
  onResizeEnd?: () => void;
}

interface Drag {
  startSize: number;
  parentSize: number;
}

const moveTiming = "160ms cubic-bezier(0.2, 0, 0, 1)";

/**
 * Sizes the elements of a resizable panel. It writes to them directly, so that neither a drag nor a
 * collapse draws any view again.
 */
export class PanelResizer {
  /** What the panel comes back to; a drag changes it when it ends. */
  private committedSize: number;
  /** What the elements have. */
  private liveSize: number;
  private drag: Drag | null = null;
  private hasLayout = false;

  constructor(
    private readonly outer: HTMLElement,
    /** Slides inside the outer element, and keeps its width while that closes. */
    private readonly inner: HTMLElement,
    public options: ResizeOptions,
  ) {
    this.committedSize = readStoredSize(options.storageKey) ?? options.defaultSize;
    this.liveSize = this.committedSize;
    this.storeSize();
  }

  /** Brings the panel to where its options want it. */
  layout() {
    if (this.drag) return;
    const { collapsed, animated } = this.options;
    // A drag that ended in a collapse has left its last size behind.
    if (!collapsed) this.liveSize = this.committedSize;
    this.arrange(collapsed, animated && this.hasLayout);
    this.hasLayout = true;
  }

  beginResize() {
    this.drag = { startSize: this.liveSize, parentSize: this.measureParent() };
    // The window may have shrunk since the size was chosen.
    this.liveSize = this.drag.startSize = Math.min(this.liveSize, this.clampSize(Infinity));
    this.options.onResizeStart?.();
    this.show(this.liveSize);
  }

  /**
   * Takes the way of the pointer along the axis since the drag began. When the panel has got too
   * small, the drag is over and it is for the caller to collapse it.
   */
  resizeBy(distance: number): "resized" | "too small" | "ended" {
    if (!this.drag) return "ended";
    const { edge, collapseAt, onCollapse, onPeerCollapse, onResizeEnd } = this.options;
    const { startSize } = this.drag;
    const growsForward = edge === "right" || edge === "bottom";
    const size = startSize + (growsForward ? distance : -distance);

    if (onPeerCollapse && this.crowdsPeer(size)) {
      this.show(startSize);
      this.drag = null;
      onResizeEnd?.();
      onPeerCollapse();
      return "ended";
    }
    if (onCollapse && collapseAt !== undefined && size < collapseAt) {
      this.drag = null;
      return "too small";
    }
    this.show(this.clampSize(size));
    return "resized";
  }

  endResize() {
    if (!this.drag) return;
    this.drag = null;
    this.options.onResizeEnd?.();
    this.committedSize = this.liveSize;
    this.storeSize();
    // A key may have closed the panel during the drag.
    this.layout();
  }

  /** Closes the panel before its owner, who is told, has drawn it closed. */
  collapseUnderPointer() {
    this.arrange(true, true);
    this.options.onCollapse?.();
  }

  /** Leaves the closing to the owner, whose strip it is that was dragged. */
  reportCollapse() {
    this.options.onResizeEnd?.();
    this.options.onCollapse?.();
  }

  private show(size: number) {
    this.liveSize = size;
    this.arrange(false, false);
  }

  private arrange(isCollapsed: boolean, isAnimated: boolean) {
    const { axis, collapsedSize } = this.options;
    const isFadingOut = isCollapsed && collapsedSize === 0;
    const dimension = axis === "x" ? "width" : "height";
    const { style } = this.outer;
    style.transition = isAnimated ? `${dimension} ${moveTiming}, opacity 120ms ease` : "none";
    style.opacity = isFadingOut ? "0" : "1";
    style[dimension] = `${isCollapsed ? collapsedSize : this.liveSize}px`;
    if (axis === "y") return;
    this.inner.style.transition = isAnimated ? `transform ${moveTiming}` : "none";
    this.inner.style.width = `${this.liveSize}px`;
    this.inner.style.transform = isFadingOut && isAnimated ? "translateX(-100%)" : "none";
  }

  private crowdsPeer(size: number): boolean {
    const { peerCollapseAt } = this.options;
    const parentSize = this.drag?.parentSize ?? 0;
    return peerCollapseAt !== undefined && parentSize > 0 && parentSize - size < peerCollapseAt;
  }

  private clampSize(size: number): number {
    const { minSize, maxSize, peerMinSize } = this.options;
    const parentSize = this.drag?.parentSize ?? 0;
    const leftByPeer =
      peerMinSize !== undefined && parentSize > 0 ? parentSize - peerMinSize : Infinity;
    return Math.min(maxSize, leftByPeer, Math.max(minSize, size));
  }

  private measureParent(): number {
    const parent = this.outer.parentElement;
    return (this.options.axis === "x" ? parent?.clientWidth : parent?.clientHeight) ?? 0;
  }

  private storeSize() {
    const { storageKey } = this.options;
    if (storageKey) safeLocalStorage.set(`resizable-${storageKey}`, String(this.committedSize));
  }
}

/** Null also when something else than a size was stored: the panel would be gone for good. */
function readStoredSize(storageKey: string | undefined): number | null {
  const size = Number(storageKey && safeLocalStorage.get(`resizable-${storageKey}`));
  return Number.isFinite(size) && size > 0 ? size : null;
}
