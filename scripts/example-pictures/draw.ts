// Draws the pictures of the starters' examples anew: `npm run example-pictures`.

import { mkdirSync, writeFileSync } from "node:fs";
import { chromium } from "playwright-core";
import { findChromium } from "../../tests/helpers/chromium.ts";
import { scenes } from "./scenes.ts";

const folder = "frontend/public/hero-examples";
/** Twice the widest card. */
const size = { width: 512, height: 288 };

const browser = await chromium.launch({ executablePath: findChromium() });
const page = await browser.newPage();
mkdirSync(folder, { recursive: true });
for (const [name, shapes] of Object.entries(scenes)) {
  // Some entries of a scene are lists of shapes, hence `flat`. The sheet of 160 by 90 has the
  // proportions of the picture, so a unit becomes 3.2 pixels both ways.
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 160 90">${shapes.flat().join("")}</svg>`;
  // This function runs in the browser and can't see the script's variables; what it needs is
  // handed over as the second argument.
  const dataUrl = await page.evaluate(
    async ({ src, width, height }) => {
      const picture = Object.assign(new Image(), { src });
      // Until the image is decoded, there is nothing to draw on the canvas.
      await picture.decode();
      const canvas = Object.assign(document.createElement("canvas"), { width, height });
      canvas.getContext("2d")?.drawImage(picture, 0, 0, width, height);
      return canvas.toDataURL("image/webp", 0.8);
    },
    { src: `data:image/svg+xml,${encodeURIComponent(svg)}`, ...size },
  );
  writeFileSync(`${folder}/${name}.webp`, Buffer.from(dataUrl.split(",")[1] ?? "", "base64"));
}
await browser.close();
