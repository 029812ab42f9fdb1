import type { Capture } from "./contract.ts";
import type { EngineTabs } from "./engine-tabs.ts";

export function createCapture(tabs: EngineTabs): Capture {
  return {
    screenshot: (context) =>
      tabs.onPage(context, async (page) => {
        const image = await page.capturePage();
        return { bytes: image.toPNG(), image };
      }),
  };
}
