import { maxPictureSide, photoQuality } from "#shared/runtime/files/file-kinds.ts";

export interface Size {
  width: number;
  height: number;
}

export interface ScaledPicture extends Size {
  blob: Blob;
}

/** No picture is enlarged. */
export function fittedSize({ width, height }: Size): Size {
  const scale = Math.min(1, maxPictureSide / width, maxPictureSide / height);
  const scaled = (side: number) => Math.max(1, Math.round(side * scale));
  return { width: scaled(width), height: scaled(height) };
}

/** Encodes a picture at the size that is sent. One with clear pixels is PNG whatever is asked for. */
export async function downscaleImage(
  picture: ImageBitmap,
  wantedType: "image/png" | "image/jpeg",
): Promise<ScaledPicture> {
  const { width, height } = fittedSize(picture);
  const canvas = new OffscreenCanvas(width, height);
  // Keeps the work off the graphics processor, for which the page's own frames would wait.
  const context = canvas.getContext("2d", { willReadFrequently: true });
  if (!context) throw new Error("Failed to get canvas context");
  context.imageSmoothingQuality = "high";
  context.drawImage(picture, 0, 0, width, height);
  picture.close();
  const isPng =
    wantedType === "image/png" || hasClearPixels(context.getImageData(0, 0, width, height));
  const encoding = isPng ? { type: "image/png" } : { type: "image/jpeg", quality: photoQuality };
  return { blob: await canvas.convertToBlob(encoding), width, height };
}

function hasClearPixels({ data }: ImageData): boolean {
  for (let alpha = 3; alpha < data.length; alpha += 4) if (data[alpha] !== 255) return true;
  return false;
}
