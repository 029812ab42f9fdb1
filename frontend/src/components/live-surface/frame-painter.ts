/*
 * Paints the newest frame in a loop that runs only while there is something to draw. `show` fills
 * a single slot and starts the loop if none is running; the loop empties the slot, decodes, waits
 * for an animation frame, draws and reports. If B and C arrive while A is decoded, C replaces B,
 * which is neither drawn nor reported.
 */
import type { ScreenFrame } from "#shared/runtime/computers/live-session/live-session-stream.ts";

/** Draws frames on a canvas, no two of them in one painted picture. What comes quicker than that is skipped. */
export class FramePainter {
  private next: ScreenFrame | null = null;
  private isDrawing = false;
  private isClosed = false;

  constructor(
    private readonly canvas: HTMLCanvasElement,
    private readonly onDrawn: (frame: ScreenFrame) => void,
  ) {}

  show(frame: ScreenFrame) {
    this.next = frame;
    if (!this.isDrawing) void this.drawAll();
  }

  close() {
    this.isClosed = true;
  }

  private async drawAll() {
    this.isDrawing = true;
    while (this.next) {
      const frame = this.next;
      this.next = null;
      const picture = new Image();
      picture.src = frame.src;
      // A picture that fails to decode must not throw, or `isDrawing` would stay true and no later
      // frame would start the loop.
      const isWhole = await picture.decode().then(
        () => true,
        () => false,
      );
      await new Promise(requestAnimationFrame);
      if (this.isClosed) return;
      if (isWhole) this.draw(picture);
      this.onDrawn(frame);
    }
    this.isDrawing = false;
  }

  private draw(picture: HTMLImageElement) {
    const { canvas } = this;
    const { naturalHeight, naturalWidth } = picture;
    // Each new size empties it.
    if (canvas.width !== naturalWidth) canvas.width = naturalWidth;
    if (canvas.height !== naturalHeight) canvas.height = naturalHeight;
    canvas.getContext("2d")?.drawImage(picture, 0, 0);
  }
}
