import { isSvgFile } from "#shared/runtime/files/file-kinds.ts";
import { preparePicture } from "../../../composer/attachments/picture-workers.ts";

/** The longer side of a drawn SVG: a third of it is still larger than what is cropped. */
const drawnSide = 1024;

/** A picked file in a form that the page can show and crop; null for what is no picture. */
export async function readPicture(file: File): Promise<Blob | null> {
  const prepared = await preparePicture(file);
  if (prepared.ok) return prepared.blob;
  // A worker has no document to draw it with.
  return isSvgFile(file.type, file.name) ? drawSvg(file).catch(() => null) : null;
}

/** As pixels, since a part of an SVG without a size of its own can't be told from its whole. */
async function drawSvg(file: File): Promise<Blob | null> {
  const image = new Image();
  // At an address of the page's own, one that holds HTML would lock the canvas.
  image.src = `data:image/svg+xml,${encodeURIComponent(await file.text())}`;
  await image.decode();
  const scale = drawnSide / Math.max(image.naturalWidth, image.naturalHeight);
  const canvas = document.createElement("canvas");
  canvas.width = image.naturalWidth * scale;
  canvas.height = image.naturalHeight * scale;
  canvas.getContext("2d")?.drawImage(image, 0, 0, canvas.width, canvas.height);
  return new Promise((resolve) => canvas.toBlob(resolve));
}
