import heicDecoderUrl from "heic-to/next?url";
import { runPictureJob } from "./picture-job.ts";

self.onmessage = async ({ data }: MessageEvent<File>) => {
  self.postMessage(await runPictureJob(data, decode));
};

/** A decoder is fetched only for a file that the browser cannot read, and that begins as its format does. */
async function decode(file: File): Promise<ImageBitmap | "pages"> {
  try {
    return await createImageBitmap(file);
  } catch (error) {
    const start = new TextDecoder("latin1").decode(await file.slice(0, 12).arrayBuffer());
    if (/^(II\*\0|MM\0\*)/.test(start)) return decodeTiff(file);
    if (/^ftyp(hei|hev|mif1|msf1)/.test(start.slice(4))) return decodeHeic(file);
    throw error;
  }
}

async function decodeHeic(blob: Blob): Promise<ImageBitmap> {
  // Served as it is: its three megabytes would add seconds to every build.
  const { heicTo }: typeof import("heic-to/next") = await import(/* @vite-ignore */ heicDecoderUrl);
  return heicTo({ blob, type: "bitmap" });
}

async function decodeTiff(blob: Blob): Promise<ImageBitmap | "pages"> {
  const [{ default: tiff }, bytes] = await Promise.all([import("utif2"), blob.arrayBuffer()]);
  const pictures = tiff.decode(bytes);
  // The lowest bit marks a smaller copy of another one.
  const pages = pictures.filter(({ t254: kind }) => !(Array.isArray(kind) && Number(kind[0]) & 1));
  if (pages.length > 1) return "pages";
  const page = pages[0] ?? pictures[0];
  if (!page) throw new Error("The file holds no picture.");
  tiff.decodeImage(bytes, page);
  const pixels = new Uint8ClampedArray(tiff.toRGBA8(page));
  const { width, height } = page;
  // Most faxes have half as many dots down as across.
  const ratio = dotsPerUnit(page.t282) / dotsPerUnit(page.t283);
  const isFlat = ratio > 1.5 && ratio < 3;
  return createImageBitmap(new ImageData(pixels, width, height), {
    resizeWidth: width,
    resizeHeight: isFlat ? Math.round(height * ratio) : height,
  });
}

function dotsPerUnit(tag: unknown): number {
  const [value] = Array.isArray(tag) ? tag : [];
  return Array.isArray(value) ? value[0] / value[1] : 1;
}
