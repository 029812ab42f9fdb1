import type { Page } from "playwright-core";

export interface PickedFile {
  name: string;
  mimeType: string;
  buffer: Buffer;
}

/** Hands files to the composer as its picker does. */
export function attachFiles(page: Page, files: PickedFile[] | string[]) {
  return page.getByRole("main").locator("input[type=file]").last().setInputFiles(files);
}

/** A picture in the format that its name ends in, encoded by the browser. */
export async function drawnPicture(
  page: Page,
  name: string,
  width: number,
  height: number,
  { isClear = false } = {},
): Promise<PickedFile> {
  const mimeType = `image/${name.split(".").at(-1)}`;
  const dataUrl = await page.evaluate(
    ({ type, clear, ...size }) => {
      const canvas = Object.assign(document.createElement("canvas"), size);
      const context = canvas.getContext("2d", { willReadFrequently: true });
      // Tiles of many colours, so that there is something to decode.
      for (let x = clear ? 10 : 0; context && x < size.width; x += 20) {
        for (let y = 0; y < size.height; y += 20) {
          context.fillStyle = `hsl(${(x * 7 + y * 13) % 360} 60% 50%)`;
          context.fillRect(x, y, 20, 20);
        }
      }
      return canvas.toDataURL(type);
    },
    { type: mimeType, clear: isClear, width, height },
  );
  return { name, mimeType, buffer: Buffer.from(dataUrl.split(",")[1] ?? "", "base64") };
}

export const chips = (page: Page) =>
  page.locator("form").getByRole("list", { name: "Attachments" }).getByRole("listitem");
export const readyChips = (page: Page) => chips(page).and(page.locator("[aria-busy=false]"));

/** Drops files of this machine on the chat column, beside its composer. */
export async function dropFiles(page: Page, files: string[]) {
  const devTools = await page.context().newCDPSession(page);
  const pane = await page.getByRole("main").boundingBox();
  const data = { items: [], files, dragOperationsMask: 1 };
  const drag = (type: "dragEnter" | "dragOver" | "drop") =>
    devTools.send("Input.dispatchDragEvent", { type, data, x: Number(pane?.x) + 100, y: 150 });
  await drag("dragEnter");
  await drag("dragOver");
  await page.getByText("Drop to upload").waitFor();
  await drag("drop");
  await page.getByText("Drop to upload").waitFor({ state: "detached" });
}
