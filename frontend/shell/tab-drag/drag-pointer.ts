import type { Point } from "#platform/desktop/contract.ts";
import type { Shell } from "../shell.ts";

/**
 * Where the pointer is, by the word of the display and of the page in which the drag has begun. The page may be busy or
 * gone, and is a little late in any case. The display knows the pointer over its own windows alone in a Wayland session,
 * and stands still elsewhere. So the one that saw it move last is right.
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
    const { x, y, isPressed } = await this.shell.host.screen.readPointer();
    if (x !== this.told.x || y !== this.told.y) this.point = this.told = { x, y };
    const isReleased = this.wasPressed && isPressed === false;
    this.wasPressed = isPressed === true;
    return isReleased;
  }
}
