/**
 * Maps the red, green and blue channels of a neutral colour and keeps its form: hexadecimal,
 * `rgb()` or `rgba()`. The alpha stays as it was written.
 */
export function mapNeutralColor(color: string, mapChannel: (channel: number) => number): string {
  if (color === "transparent") return color;

  const hex = /^#([0-9a-f]{3}|[0-9a-f]{6})$/i.exec(color)?.[1]?.toLowerCase();
  if (hex) {
    const digits = hex.length === 3 ? hex.replace(/./g, "$&$&") : hex;
    return digits
      .replace(/../g, (pair) => mapChannel(Number.parseInt(pair, 16)).toString(16).padStart(2, "0"))
      .replace(/^/, "#");
  }

  const functional =
    /^rgba?\(\s*(\d{1,3})\s*,\s*(\d{1,3})\s*,\s*(\d{1,3})\s*(?:,\s*([\d.]+)\s*)?\)$/i.exec(color);
  if (!functional) throw new Error(`Unsupported neutral color format: ${color}`);
  const [, red, green, blue, alpha] = functional;
  const channels = [red, green, blue].map((channel) => mapChannel(Number(channel)));
  return alpha === undefined
    ? `rgb(${channels.join(", ")})`
    : `rgba(${[...channels, alpha].join(", ")})`;
}
