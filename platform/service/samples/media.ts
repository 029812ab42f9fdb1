import jpeg from "jpeg-js";
import { PNG } from "pngjs";
import type { Bytes } from "../files/file-place.ts";

/** A sun over hills, with room to zoom. */
function landscape(width: number, height: number) {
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

export const photoJpeg = once(() => jpeg.encode(landscape(960, 640), 85).data);

export const picturePng = once(() => PNG.sync.write(Object.assign(new PNG(), landscape(480, 320))));

/** Half a second of a soft A. */
export const toneWav = once(() => {
  const perSecond = 8_000;
  const samples = Uint8Array.from(
    { length: perSecond / 2 },
    (_, index) => 128 + 24 * Math.sin((2 * Math.PI * 440 * index) / perSecond),
  );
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

/** Two seconds in which a square crosses a blue field of 320 × 180. */
export const clipWebm = once(() =>
  Buffer.from(
    `
GkXfo59ChoEBQveBAULygQRC84EIQoKEd2VibUKHgQJChYECGFOAZwEAAAAAAALEEU2bdLpNu4tTq4QVSalmU6yBoU27i1OrhBZU
rmtTrIHGTbuMU6uEElTDZ1OsggENTbuMU6uEHFO7a1OsggKu7AEAAAAAAABZAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAA
AAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAVSalmoCrXsYMPQkBNgIRM
YXZmV0GETGF2ZkSJiECfQAAAAAAAFlSua8KuAQAAAAAAADnXgQFzxYgAAAAAAAAAAZyBACK1nIN1bmSIgQCGhVZfVlA5g4EBI+OD
hAvrwgDgirCCAUC6gbSagQISVMNn1HNz0WPAi2PFiAAAAAAAAAABZ8icRaOHRU5DT0RFUkSHj0xhdmMgbGlidnB4LXZwOWfIoUWj
iERVUkFUSU9ORIeTMDA6MDA6MDIuMDAwMDAwMDAwAB9DtnVBQueBAKPIgQAAgIJJg0IAE/ALNgA4JBwYxgAAgGH2P1Vw0AAAZhzR
//9JJ///7851FSjVi4LY8v///+Qff//ncP///tUP//DFZ4VSC54Ao6aBAMgAhgBAkpwAVoAAA2AAAFo4aVmnY5+X//4QH///gANh
qDDeAKOZgQGQAIYAQJKcAFWAAANgAABaNBJC6xSSmKOWgQJYAIYAQJKcAFaAAAMgAABaNZBreKOagQMgAIYAQJKcAFQgAAMgAABa
NfG8qzccyACjloED6ACGAECSnABWgAADIAAAWjVC7KCjmYEEsACGAECSnABVgAADIAAAWjVmh2LninijloEFeACGAECSnABWgAAD
IAAAWjUmheijmYEGQACGAECSnABRwAADIAAAWjUzN5VpubCjloEHCACGAECSnABWgAADIAAAWjUcTqAcU7trkbuPs4EAt4r3gQHx
ggFm8IED`,
    "base64",
  ),
);
