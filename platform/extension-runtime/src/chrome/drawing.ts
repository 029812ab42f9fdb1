import { dataUrlOf } from "./data-url.ts";

/** One picture for each size, or one for all. */
export type Drawing = ImageData | Record<string, ImageData>;

/** The largest, as an address that holds it. */
export async function pictureOf(drawing: Drawing): Promise<string> {
  const data = drawing instanceof ImageData ? drawing : Object.values(drawing).at(-1);
  if (!data) throw new Error("The imageData property must contain an ImageData object.");
  const canvas = new OffscreenCanvas(data.width, data.height);
  canvas.getContext("2d")?.putImageData(data, 0, 0);
  return dataUrlOf(await canvas.convertToBlob());
}
