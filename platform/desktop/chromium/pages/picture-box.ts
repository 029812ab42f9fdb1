import type { Rect, Size } from "../../contract.ts";

/** In the display's pixels, with the bytes of red, green, blue and opacity. */
export interface Pixels extends Size {
  data: Uint8Array;
}

export interface BoxStyle {
  cornerRadius: number;
  borderWidth: number;
  /** Red, green and blue. */
  color: readonly number[];
  borderColor: readonly number[];
}

type Strip = [x: number, y: number, width: number, height: number];

/** The box without its corners. */
export function shapeOf({ x, y, width, height }: Rect, radius: number): Strip[] {
  const corners = Math.min(radius, Math.floor(height / 2));
  const strips: Strip[] = [[x, y + corners, width, height - 2 * corners]];
  for (let row = 0; row < corners; row++) {
    const inset = cornerInset(row, radius);
    const across = width - 2 * inset;
    strips.push([x + inset, y + row, across, 1], [x + inset, y + height - 1 - row, across, 1]);
  }
  return strips;
}

/** A part of a photo, as far as that reaches. */
export function cutOut({ width, height, data }: Pixels, part: Rect): Pixels | null {
  const left = Math.max(0, part.x);
  const top = Math.max(0, part.y);
  const right = Math.min(width, part.x + part.width);
  const bottom = Math.min(height, part.y + part.height);
  if (right <= left || bottom <= top) return null;
  const rows = Array.from({ length: bottom - top }, (_, row) => {
    const from = (top + row) * width;
    return data.subarray((from + left) * 4, (from + right) * 4);
  });
  return { width: right - left, height: bottom - top, data: Buffer.concat(rows) };
}

/**
 * As the display wants it: blue, green, red and nothing. What a photo lacks at the sides is drawn on from beside its
 * corners, which may be round too.
 */
export function drawBox({ width, height }: Size, style: BoxStyle, photo: Pixels | null): Buffer {
  const { cornerRadius, borderWidth, color, borderColor } = style;
  const drawn = Buffer.alloc(width * height * 4);
  const columns = spread(width, photo?.width ?? 0, cornerRadius);
  const rows = spread(height, photo?.height ?? 0, cornerRadius);
  for (let y = 0; y < height; y++) {
    const fromEdge = Math.min(y, height - 1 - y) - borderWidth;
    const inset = borderWidth + cornerInset(fromEdge, cornerRadius - borderWidth);
    for (let x = 0; x < width; x++) {
      const isBorder = fromEdge < 0 || x < inset || x >= width - inset;
      const seen = photo ? colorOver(color, photo, columns[x] ?? 0, rows[y] ?? 0) : color;
      const [red = 0, green = 0, blue = 0] = isBorder ? borderColor : seen;
      drawn.set([blue, green, red], (y * width + x) * 4);
    }
  }
  return drawn;
}

/** Which pixel of a photo stands at each place of a length, with the photo in the middle. */
function spread(length: number, photoLength: number, corner: number): number[] {
  const before = Math.floor((length - photoLength) / 2);
  const first = before > 0 ? Math.min(corner, Math.floor(photoLength / 2)) : 0;
  const last = photoLength - 1 - first;
  return Array.from({ length }, (_, at) => Math.max(first, Math.min(at - before, last)));
}

/** Where a page draws nothing, what lies beneath shows. */
function colorOver(beneath: readonly number[], photo: Pixels, x: number, y: number): number[] {
  const at = (y * photo.width + x) * 4;
  const opacity = (photo.data[at + 3] ?? 0) / 255;
  return beneath.map(
    (channel, index) => (photo.data[at + index] ?? 0) * opacity + channel * (1 - opacity),
  );
}

/** By how much a row is shorter at each side; the first is that at the edge. */
function cornerInset(row: number, radius: number): number {
  if (row < 0 || row >= radius) return 0;
  const rise = radius - row - 0.5;
  return Math.round(radius - Math.sqrt(radius * radius - rise * rise));
}
