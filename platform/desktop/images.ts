import { readFileSync } from "node:fs";
import type { Image, Images, Size } from "./contract.ts";
import { packages } from "./packages.ts";

/** Every image is held as a PNG: that is what Chromium captures, and what most callers ask for. */
export class PngImage implements Image {
  constructor(private readonly png: Buffer) {}

  isEmpty(): boolean {
    return this.png.length === 0;
  }

  getSize(): Size {
    if (this.isEmpty()) return { width: 0, height: 0 };
    return { width: this.png.readUInt32BE(16), height: this.png.readUInt32BE(20) };
  }

  toPNG(): Uint8Array {
    return this.png;
  }

  toJPEG(quality: number): Uint8Array {
    if (this.isEmpty()) return this.png;
    return packages.jpeg.encode(packages.PNG.sync.read(this.png), quality).data;
  }

  toDataURL(): string {
    return `data:image/png;base64,${this.png.toString("base64")}`;
  }
}

export const images: Images = {
  fromPath: (path) => read(() => readFileSync(path)),
  fromBytes: (bytes) => read(() => bytes),
  fromDataURL: (url) => read(() => readDataUrl(url)),
};

function read(load: () => Uint8Array): Image {
  try {
    return new PngImage(toPng(Buffer.from(load())));
  } catch {
    return new PngImage(Buffer.alloc(0));
  }
}

function readDataUrl(url: string): Buffer {
  const comma = url.indexOf(",");
  const text = decodeURIComponent(url.slice(comma + 1));
  return Buffer.from(text, url.slice(0, comma).endsWith(";base64") ? "base64" : "utf8");
}

/** An icon file of any site is decoded here, all of its pictures at once. */
const maxIconPictures = 64;

/** Throws when the bytes are no image that it knows, or a broken one. */
function toPng(bytes: Buffer): Buffer {
  if (bytes[0] === 0x89) {
    packages.PNG.sync.read(bytes);
    return bytes;
  }
  if (bytes[0] === 0xff) return encodePng(packages.jpeg.decode(bytes));

  if (bytes.readUInt16LE(4) > maxIconPictures) throw new Error("The icon file is too large.");
  const [largest] = packages.decodeIco(bytes).sort((a, b) => b.width - a.width);
  if (!largest) throw new Error("The icon file is empty.");
  return largest.type === "png" ? Buffer.from(largest.data) : encodePng(largest);
}

function encodePng(pixels: Size & { data: ArrayLike<number> }): Buffer {
  const png = new packages.PNG(pixels);
  png.data.set(pixels.data);
  return packages.PNG.sync.write(png);
}

/** Of an X server's pixels: blue, green, red and nothing. */
export function imageOfPixels(size: Size, pixels: Buffer): Image {
  const data = Buffer.alloc(pixels.length, 0xff);
  for (let at = 0; at < pixels.length; at += 4) {
    const [blue = 0, green = 0, red = 0] = pixels.subarray(at, at + 3);
    data.set([red, green, blue], at);
  }
  return new PngImage(encodePng({ ...size, data }));
}

/** Nothing to see, in this size. */
export function blankImage({ width, height }: Size): Image {
  if (!(width > 0 && height > 0)) return new PngImage(Buffer.alloc(0));
  return new PngImage(packages.PNG.sync.write(new packages.PNG({ width, height })));
}
