/** What views show until their page has drawn something: the colour of the window's frame. */
export class AppFrameUnderlay {
  /** As the platform takes it, "#AARRGGBB". A window would show through anything but a full colour. */
  private color = toAarrggbb("#141414");

  getAppFrameUnderlayOpaque(): string {
    return this.color;
  }

  /** For the style of a page. */
  getAppFrameUnderlayCssHex(): string {
    return `#${this.color.slice(3)}`;
  }

  /** False for what is no colour, and changes nothing then. Who owns views has to paint them anew. */
  setAppFrameUnderlayColor(color: unknown): boolean {
    const opaque = toOpaqueHex(color);
    if (opaque) this.color = toAarrggbb(opaque);
    return opaque !== null;
  }
}

export function toAarrggbb(hexRgb: string): string {
  return hexRgb.trim().replace(/^#([\da-f]{6})$/i, "#FF$1");
}

/** "#RRGGBB" for a colour as style sheets and pages write it; null for a transparent or unreadable one. */
export function toOpaqueHex(color: unknown): string | null {
  const text = String(color ?? "").trim();
  if (/^#[\da-f]{6}$/i.test(text)) return text.toUpperCase();
  if (/^#[\da-f]{3}$/i.test(text)) return text.replace(/[\da-f]/gi, "$&$&").toUpperCase();
  const [, channels = "", alpha] =
    /^rgba?\(\s*(\d+\s*,\s*\d+\s*,\s*\d+)\s*(?:,\s*([\d.]+)\s*)?\)$/i.exec(text) ?? [];
  if (!channels || Number(alpha) === 0) return null;
  const toHex = (channel: string) =>
    Math.min(Number(channel), 255).toString(16).padStart(2, "0").toUpperCase();
  return `#${channels.split(",").map(toHex).join("")}`;
}
