import type { TabSnapshot } from "./tab-snapshot-cache.ts";

/** The widest card, on a screen with two dots for each pixel. */
const cardWidth = 640;
const jpegQuality = 0.8;

/** A picture of a whole window takes megabytes; one for a card some 40 kB. None is enlarged. */
export async function scaleToCard(snapshot: TabSnapshot): Promise<TabSnapshot> {
  if (snapshot.width <= cardWidth) return snapshot;
  const image = Object.assign(new Image(), { src: snapshot.uri });
  await image.decode();
  const width = cardWidth;
  const height = Math.max(1, Math.round((snapshot.height * width) / snapshot.width));
  const canvas = Object.assign(document.createElement("canvas"), { width, height });
  const context = canvas.getContext("2d");
  if (!context) throw new Error("Failed to get canvas context");
  context.imageSmoothingQuality = "high";
  context.drawImage(image, 0, 0, width, height);
  return { ...snapshot, uri: canvas.toDataURL("image/jpeg", jpegQuality), width, height };
}
