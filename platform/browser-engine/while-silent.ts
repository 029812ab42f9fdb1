import type { WebContents } from "#platform/desktop/contract.ts";
import { atMost } from "./at-most.ts";
import { keepSilent } from "./beside/page-scripts.ts";
import { scriptOf } from "./beside/script-of.ts";

/** An advertisement may be busy for as long as it shows. */
const scriptMs = 1000;

/** A page out of sight that paints for a moment takes itself for seen. What it would begin to play then goes on for good. */
export async function whileSilent<Result>(
  page: WebContents,
  run: () => Promise<Result>,
): Promise<Result> {
  const frames = await page.frames();
  const keep = (isOn: boolean) =>
    Promise.all(
      frames.map((frame) =>
        atMost(
          scriptMs,
          frame.executeJavaScript(scriptOf(keepSilent, isOn)).catch(() => null),
        ),
      ),
    );
  await keep(true);
  try {
    return await run();
  } finally {
    await keep(false);
  }
}
