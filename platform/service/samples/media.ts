import jpeg from "jpeg-js";
import { PNG } from "pngjs";
import type { Bytes } from "../files/file-place.ts";
import { clipBase64 } from "./clip.ts";
import { landscape } from "./landscape.ts";

/** A sun over hills, in few colours. */
function sketch(width: number, height: number) {
  const data = Buffer.alloc(width * height * 4);
  for (let row = 0; row < height; row++) {
    for (let column = 0; column < width; column++) {
      data.set(colourAt(column / height, row / height), (row * width + column) * 4);
    }
  }
  return { width, height, data };
}

function colourAt(x: number, y: number): number[] {
  if (y > 0.82 + 0.05 * Math.sin(x * 5 + 2)) return [38, 84, 62, 255];
  if (y > 0.66 + 0.08 * Math.sin(x * 4)) return [72, 128, 88, 255];
  if (Math.hypot(x - 1.05, y - 0.3) < 0.11) return [255, 214, 110, 255];
  return [90 + y * 190, 150 + y * 90, 225 - y * 40, 255];
}

function once(make: () => Buffer): () => Bytes {
  let bytes: Bytes | undefined;
  return () => {
    bytes ??= new Uint8Array(make());
    return bytes;
  };
}

export const photoJpeg = once(() => jpeg.encode(landscape(1800, 1200), 75).data);

/** The same view, for pages that should not wait for it. */
export const smallPhotoJpeg = once(() => jpeg.encode(landscape(800, 450), 80).data);

export const picturePng = once(() => PNG.sync.write(Object.assign(new PNG(), sketch(480, 320))));

/** A scale of twelve soft tones, each a second long, so that one hears where a jump has led. */
export const toneWav = once(() => {
  const perSecond = 8_000;
  const samples = Uint8Array.from({ length: 12 * perSecond }, (_, index) => {
    const [step, time] = [Math.floor(index / perSecond), (index % perSecond) / perSecond];
    const fading = Math.min(1, 50 * time, 50 * (1 - time));
    return 128 + 24 * fading * Math.sin(2 * Math.PI * 220 * 2 ** (step / 12) * time);
  });
  const numbers = (...values: number[]) => Buffer.from(Uint32Array.from(values).buffer);
  return Buffer.concat([
    Buffer.from("RIFF"),
    numbers(36 + samples.length),
    Buffer.from("WAVEfmt "),
    // Plain samples in one channel, of one byte and eight bits each.
    numbers(16, 0x0001_0001, perSecond, perSecond, 0x0008_0001),
    Buffer.from("data"),
    numbers(samples.length),
    samples,
  ]);
});

export const clipWebm = once(() => Buffer.from(clipBase64, "base64"));
