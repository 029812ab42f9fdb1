import type { FloatingPicture, Image, Point, Rect, Size } from "#platform/desktop/contract.ts";
import type { Shell } from "../shell.ts";

/** Round the row of chips. */
const SHADOW_PAD = 40;
const CHIP_GAP = 6;
const MIN_CHIP_WIDTH = 110;
const MIN_CHIP_HEIGHT = 28;

/** How long the row stays after a drag that was given up. */
const MORPH_MS = 160;

const cornerRadius = 6;
const liftBy = 2;

export interface RowLayout {
  /** Where each chip lies in the picture. */
  boxes: Rect[];
  rowWidth: number;
  rowHeight: number;
  windowWidth: number;
  windowHeight: number;
  /** The middle of the first chip, which stays below the pointer. */
  anchorX: number;
  anchorY: number;
}

/** Chips without a size get that of the fallback. */
export function computeRowLayout(
  chips: Partial<Size>[],
  fallbackWidth: number,
  fallbackHeight: number,
): RowLayout {
  const sizes = (chips.length > 0 ? chips : [{}]).map(({ width, height }) => ({
    width: Math.max(Math.round(width || fallbackWidth || 0), MIN_CHIP_WIDTH),
    height: Math.max(Math.round(height || fallbackHeight || 0), MIN_CHIP_HEIGHT),
  }));
  const rowHeight = Math.max(...sizes.map(({ height }) => height));
  let x = SHADOW_PAD;
  const boxes = sizes.map(({ width, height }) => {
    const box = { x, y: SHADOW_PAD + (rowHeight - height) / 2, width, height };
    x += width + CHIP_GAP;
    return box;
  });
  const rowWidth = x - CHIP_GAP - SHADOW_PAD;
  return {
    boxes,
    rowWidth,
    rowHeight,
    windowWidth: rowWidth + 2 * SHADOW_PAD,
    windowHeight: rowHeight + 2 * SHADOW_PAD,
    anchorX: SHADOW_PAD + (sizes[0]?.width ?? 0) / 2,
    anchorY: SHADOW_PAD + rowHeight / 2,
  };
}

/** The dragged tabs as a row of chips below the pointer. */
export class DragPreview {
  private readonly picture: FloatingPicture;
  private center: Point = { x: 0, y: 0 };
  private isExpanded = false;
  private isVisible = false;
  private isClosed = false;

  constructor(
    private readonly shell: Shell,
    private readonly layout: RowLayout,
  ) {
    const { windowWidth: width, windowHeight: height, boxes } = layout;
    this.picture = shell.host.screen.createPicture({
      width,
      height,
      boxes,
      cornerRadius,
      color: shell.appFrameUnderlay.getAppFrameUnderlayCssHex(),
      borderColor: "#666666",
    });
  }

  setChip(index: number, photo: Image, part: Rect) {
    if (!this.isClosed) this.picture.fill(index, photo, part);
  }

  setScreenCenter(center: Point) {
    this.center = center;
    this.place();
  }

  /** Lifts the row a little. */
  setExpanded(isExpanded: boolean) {
    if (isExpanded === this.isExpanded) return;
    this.isExpanded = isExpanded;
    this.place();
  }

  setVisible(isVisible: boolean) {
    if (isVisible === this.isVisible || this.isClosed) return;
    this.isVisible = isVisible;
    this.picture.setVisible(isVisible);
  }

  animateBackAndClose() {
    this.setExpanded(false);
    this.shell.clock.after(MORPH_MS, () => this.close());
  }

  close() {
    if (this.isClosed) return;
    this.isClosed = true;
    this.picture.close();
  }

  private place() {
    if (this.isClosed) return;
    const { anchorX, anchorY } = this.layout;
    const lift = this.isExpanded ? liftBy : 0;
    this.picture.setPosition(
      Math.round(this.center.x - anchorX),
      Math.round(this.center.y - anchorY - lift),
    );
  }
}
