import type { ToolResultFile } from "../../../../types/realtime.ts";
import type { TabSnapshotImage, WindowPicture } from "../../../../types/tab-signals.ts";
import { maxPictureSide, photoQuality } from "../../../files/file-kinds.ts";
import type { TabSnapshot } from "./tab-snapshot-cache.ts";

// Pictures are read and written beside the page, which may be in use.

/** The widest card, on a screen with two dots for each pixel. */
const cardWidth = 640;
const jpegQuality = 0.8;

const whole = { x: 0, y: 0, width: 1, height: 1 };

/** A picture of a whole window takes megabytes; one for a card some 40 kB. None is enlarged. */
export async function scaleToCard(snapshot: TabSnapshot): Promise<TabSnapshot> {
  const { canvas, width, height } = await draw(snapshot.uri, whole, cardWidth);
  const card = await canvas.convertToBlob({ type: "image/jpeg", quality: jpegQuality });
  return { ...snapshot, uri: URL.createObjectURL(card), bytes: card.size, width, height };
}

/** What was asked for of a window's page. */
export async function cutOut({ area, ...picture }: WindowPicture): Promise<TabSnapshotImage> {
  const { canvas } = await draw(picture.dataUrl, area);
  return { ...picture, dataUrl: await toDataUrl(await canvas.convertToBlob()) };
}

/** As large and as good as an attached photo: a screen takes megabytes, which go along with each later question. */
export async function scaleForModel(file: ToolResultFile): Promise<ToolResultFile> {
  const { data, mimeType, width: ownWidth = 1, height: ownHeight = 1 } = file;
  const maxWidth = maxPictureSide * Math.min(1, ownWidth / ownHeight);
  const { canvas, width, height } = await draw(`data:${mimeType};base64,${data}`, whole, maxWidth);
  const encoding = { type: "image/jpeg", quality: photoQuality };
  const uri = await toDataUrl(await canvas.convertToBlob(encoding));
  const scaled = uri.slice(uri.indexOf(",") + 1);
  return { ...file, data: scaled, ext: "jpg", mimeType: encoding.type, width, height };
}

async function draw(uri: string, area: WindowPicture["area"], maxWidth = Infinity) {
  const image = await createImageBitmap(await (await fetch(uri)).blob());
  const [x, y] = [area.x * image.width, area.y * image.height];
  const [areaWidth, areaHeight] = [area.width * image.width, area.height * image.height];
  const width = Math.max(1, Math.round(Math.min(maxWidth, areaWidth)));
  const height = Math.max(1, Math.round((areaHeight * width) / areaWidth));
  const canvas = new OffscreenCanvas(width, height);
  const context = canvas.getContext("2d");
  if (!context) throw new Error("Failed to get canvas context");
  // A page without a background of its own is transparent.
  context.fillStyle = "white";
  context.fillRect(0, 0, width, height);
  context.imageSmoothingQuality = "high";
  context.drawImage(image, x, y, areaWidth, areaHeight, 0, 0, width, height);
  image.close();
  return { canvas, width, height };
}

function toDataUrl(blob: Blob): Promise<string> {
  const reader = new FileReader();
  return new Promise((resolve, reject) => {
    reader.onload = () => resolve(String(reader.result));
    reader.onerror = () => reject(reader.error);
    reader.readAsDataURL(blob);
  });
}
