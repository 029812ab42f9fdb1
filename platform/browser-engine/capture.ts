import type { Capture } from "./contract.ts";
import type { EngineTabs } from "./engine-tabs.ts";
import { frameOf } from "./input.ts";

export function createCapture(tabs: EngineTabs): Capture {
  return {
    screenshot: (context, { rect, frameId } = {}) =>
      tabs.onPage(context, async (page) => {
        const corner = rect && (await (await frameOf(page, frameId)).corner());
        const part = corner && { ...rect, x: corner.x + rect.x, y: corner.y + rect.y };
        const image = await page.capturePage(part);
        return { bytes: image.toPNG(), image };
      }),
    pdf: (context, { landscape = false }) =>
      tabs.onPage(context, async (page) => {
        const paper = { landscape, printBackground: true, preferCSSPageSize: true };
        return { bytes: await page.printToPdf(paper) };
      }),
  };
}
