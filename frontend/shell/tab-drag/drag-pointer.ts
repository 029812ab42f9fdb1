import type { Point } from "#platform/desktop/contract.ts";
import type { Shell } from "../shell.ts";

/**
 * Where the pointer is, by the word of the display, and of the page in which the drag has begun. That one is late when it
 * is busy. But where the display knows no more than the program's own windows, the one that saw it move last is right.
 */
export class DragPointer {
  point: Point;
  private told: Point;
  private wasPressed = false;

  constructor(private readonly shell: Shell) {
    this.point = this.told = shell.host.screen.cursorPoint();
  }

  note(point: Point) {
    this.point = point;
  }

  /** Answers whether the button has been let go since the last time, as far as the display tells. */
  async follow(): Promise<boolean> {
    const { x, y, isPressed, isWithinWindows } = await this.shell.host.screen.readPointer();
    const hasMoved = x !== this.told.x || y !== this.told.y;
    if (hasMoved || !isWithinWindows) this.point = this.told = { x, y };
    const isReleased = this.wasPressed && isPressed === false;
    this.wasPressed = isPressed === true;
    return isReleased;
  }
}
