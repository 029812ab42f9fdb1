type Colour = [red: number, green: number, blue: number];

const sky: Colour = [96, 152, 212];
const horizon: Colour = [246, 214, 178];
const cloud: Colour = [255, 246, 236];
const sun: Colour = [255, 226, 150];

/** From the back to the front: how high each range of hills is, how rough, and its colours. */
const ranges: { height: number; swing: number; dark: Colour; light: Colour }[] = [
  { height: 0.5, swing: 0.16, dark: [122, 142, 172], light: [168, 178, 196] },
  { height: 0.62, swing: 0.12, dark: [74, 106, 118], light: [118, 146, 140] },
  { height: 0.76, swing: 0.1, dark: [40, 78, 62], light: [98, 134, 78] },
  { height: 0.9, swing: 0.08, dark: [22, 46, 34], light: [86, 112, 50] },
];

/** Hills with woods in the evening sun, drawn so fine that there is more to see the closer one looks. */
export function landscape(width: number, height: number) {
  const data = Buffer.alloc(width * height * 4, 255);
  for (let column = 0; column < width; column++) {
    const x = column / height;
    const edges = ranges.map(({ height, swing }, range) => {
      const hill = height + swing * (roughness(x * 1.6 + range * 31, 0, 5) - 0.5);
      // Firs, each with a top of its own.
      const tree = x * (260 - 50 * range);
      const top = noise(Math.floor(tree), range) * (1 - Math.abs((tree % 1) * 2 - 1));
      return hill - top * 0.006 * (range + 1);
    });
    for (let row = 0; row < height; row++) {
      const y = row / height;
      const range = edges.findLastIndex((edge) => y > edge);
      const colour = range < 0 ? skyAt(x, y) : groundAt(x, y, range, y - (edges[range] ?? 0));
      data.set(colour, (row * width + column) * 4);
    }
  }
  return { width, height, data };
}

function skyAt(x: number, y: number): Colour {
  const distance = Math.hypot(x - 1.05, y - 0.3);
  if (distance < 0.05) return sun;
  const clouds = Math.max(0, roughness(x * 3, y * 9, 5) - 0.5) * 2.4;
  const glow = Math.max(0, 0.5 - distance) * 0.9;
  return mix(mix(mix(sky, horizon, y * 1.5), cloud, clouds), sun, glow);
}

function groundAt(x: number, y: number, range: number, depth: number): Colour {
  const { dark, light } = ranges[range] as (typeof ranges)[number];
  const leaves = noise(x * 420, y * 420) * 0.5 + roughness(x * 24, y * 40, 3) * 0.7;
  return mix(dark, light, leaves * (0.35 + Math.min(0.65, depth * 5)));
}

function mix(from: Colour, to: Colour, share: number): Colour {
  const part = Math.min(1, Math.max(0, share));
  const [red, green, blue] = from;
  return [red + (to[0] - red) * part, green + (to[1] - green) * part, blue + (to[2] - blue) * part];
}

/** Noise upon noise, each finer and weaker than the one before. */
function roughness(x: number, y: number, layers: number): number {
  let sum = 0;
  for (let layer = 1; layer <= layers; layer++) {
    const scale = 2 ** layer;
    sum += noise(x * scale, y * scale + layer * 17) / scale;
  }
  return sum;
}

/** Smooth between whole places; each of those has a value of its own from 0 to 1. */
function noise(x: number, y: number): number {
  const [column, row] = [Math.floor(x), Math.floor(y)];
  const across = smooth(x - column);
  const above = lerp(valueAt(column, row), valueAt(column + 1, row), across);
  const below = lerp(valueAt(column, row + 1), valueAt(column + 1, row + 1), across);
  return lerp(above, below, smooth(y - row));
}

const lerp = (from: number, to: number, part: number) => from + (to - from) * part;
const smooth = (part: number) => part * part * (3 - 2 * part);

function valueAt(column: number, row: number): number {
  let hash = Math.imul(column, 0x27d4_eb2d) ^ Math.imul(row, 0x1656_67b1);
  hash = Math.imul(hash ^ (hash >>> 15), 0x85eb_ca6b);
  return ((hash ^ (hash >>> 13)) >>> 0) / 2 ** 32;
}
