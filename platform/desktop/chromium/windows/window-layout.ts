import type { Rect } from "../../contract.ts";
import type { FramePlace } from "./host-page.ts";
import type { HostPageLink } from "./host-page-link.ts";

/** Tells the host page where its frames lie: once a turn, and only what has changed. */
export class WindowLayout {
  private readonly sent = new Map<number, string>();
  private update: Promise<unknown> | null = null;

  constructor(
    private readonly link: HostPageLink,
    private readonly readPlaces: () => FramePlace[],
  ) {}

  /** Resolves when the frames lie where they should. */
  change(): Promise<unknown> {
    this.update ??= Promise.resolve().then(() => {
      this.update = null;
      return this.send();
    });
    return this.update;
  }

  /** For who needs the frames in their places now: one that is hidden can't take the keyboard. */
  flush() {
    if (this.update) void this.send();
  }

  forget(id: number) {
    this.sent.delete(id);
  }

  private async send() {
    const changed = this.readPlaces().filter((place) => {
      const text = JSON.stringify(place);
      if (this.sent.get(place.id) === text) return false;
      this.sent.set(place.id, text);
      return true;
    });
    if (changed.length) await this.link.call("place", changed);
  }
}

/** The shape of a view: rounded, or the union of some rectangles. */
export function clipPath(radii: number[], rects: Rect[] | null): string {
  if (rects) {
    const paths = rects.map(
      ({ x, y, width, height }) => `M${x} ${y}h${width}v${height}h${-width}z`,
    );
    return `path("${paths.join("") || "M0 0"}")`;
  }
  const corners = radii.map((radius) => `${radius}px`).join(" ");
  return radii.some((radius) => radius > 0) ? `inset(0 round ${corners})` : "";
}
