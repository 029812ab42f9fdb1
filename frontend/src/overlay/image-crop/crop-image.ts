/** A part of a picture, in its own pixels. */
export interface CropArea {
  x: number;
  y: number;
  width: number;
  height: number;
}

/** The side of what is cut out. */
const outputSide = 256;

/** The part of a picture as a small JPEG. */
export async function cropImageToDataUrl(imageUrl: string, area: CropArea): Promise<string> {
  const image = new Image();
  // Else no part of a picture from another site could be read.
  image.crossOrigin = "anonymous";
  image.src = imageUrl;
  await image.decode();
  const canvas = document.createElement("canvas");
  canvas.width = outputSide;
  canvas.height = outputSide;
  const context = canvas.getContext("2d");
  if (!context) throw new Error("No canvas context");
  // JPEG has no clear pixels, and would make them black.
  context.fillStyle = "white";
  context.fillRect(0, 0, outputSide, outputSide);
  context.imageSmoothingQuality = "high";
  const { x, y, width, height } = area;
  context.drawImage(image, x, y, width, height, 0, 0, outputSide, outputSide);
  return canvas.toDataURL("image/jpeg", 0.9);
}
