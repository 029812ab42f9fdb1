import { observable, runInAction } from "mobx";
import { attempt } from "../../../attempt.ts";

const sampleSize = 16;
const degreesPerBucket = 30;

/** For the life of the page: an icon's address names one picture. */
const colors = observable.map<string, string | null>();
const loads = new Map<string, Promise<string | null>>();

/** Observable; undefined while it is not known, null for a picture without a colour. */
export function cachedDominantColor(url: string): string | null | undefined {
  return colors.get(url);
}

export function loadDominantColor(url: string | null | undefined): Promise<string | null> {
  if (!url) return Promise.resolve(null);
  let load = loads.get(url);
  if (!load) {
    load = readPixels(url).then((pixels) => {
      const color = pixels ? dominantIconColor(pixels) : null;
      runInAction(() => colors.set(url, color));
      return color;
    });
    loads.set(url, load);
  }
  return load;
}

/** The mean of the most colourful hue, as "r, g, b"; clear and grey pixels do not count. */
export function dominantIconColor(rgba: ArrayLike<number>): string | null {
  const buckets = Array.from({ length: 360 / degreesPerBucket }, () => ({
    total: 0,
    r: 0,
    g: 0,
    b: 0,
  }));
  for (let index = 0; index < rgba.length; index += 4) {
    const [r = 0, g = 0, b = 0, alpha = 0] = [0, 1, 2, 3].map((channel) => rgba[index + channel]);
    const max = Math.max(r, g, b);
    const min = Math.min(r, g, b);
    const saturation = max === 0 ? 0 : (max - min) / max;
    if (alpha < 24 || saturation < 0.2) continue;
    const lightness = (max + min) / 2 / 255;
    const weight = (0.15 + saturation) * (1 - Math.abs(lightness - 0.5) * 1.4) * (alpha / 255);
    const bucket = buckets[Math.floor(hueOf(r, g, b) / degreesPerBucket)];
    if (!bucket) continue;
    bucket.total += weight;
    bucket.r += r * weight;
    bucket.g += g * weight;
    bucket.b += b * weight;
  }
  const { total, r, g, b } = buckets.reduce((best, next) =>
    next.total > best.total ? next : best,
  );
  return total > 0 ? [r, g, b].map((sum) => Math.round(sum / total)).join(", ") : null;
}

function hueOf(r: number, g: number, b: number): number {
  const max = Math.max(r, g, b);
  const spread = max - Math.min(r, g, b);
  if (max === r) return (60 * ((g - b) / spread) + 360) % 360;
  return 60 * (max === g ? (b - r) / spread + 2 : (r - g) / spread + 4);
}

/** Nothing for a picture that does not load, or that its site does not let us read. */
function readPixels(url: string): Promise<Uint8ClampedArray | undefined> {
  return new Promise((resolve) => {
    const image = new Image();
    image.crossOrigin = "anonymous";
    image.onload = () => resolve(attempt(() => samplePixels(image)));
    image.onerror = () => resolve(undefined);
    image.src = url;
  });
}

function samplePixels(image: HTMLImageElement) {
  const canvas = new OffscreenCanvas(sampleSize, sampleSize).getContext("2d");
  canvas?.drawImage(image, 0, 0, sampleSize, sampleSize);
  return canvas?.getImageData(0, 0, sampleSize, sampleSize).data;
}
