import type { Page } from "playwright-core";

/** Types 100 keys where the keyboard is, and counts those that were not painted in the next frame. */
export async function countLateKeys(
  page: Page,
  typeKeys = () => page.keyboard.type("abcd ".repeat(20), { delay: 50 }),
): Promise<number> {
  const times = await page.evaluateHandle(() => {
    const times: number[] = [];
    const timeKey = ({ timeStamp }: Event) =>
      requestAnimationFrame(() => setTimeout(() => times.push(performance.now() - timeStamp)));
    addEventListener("keydown", timeKey, true);
    return times;
  });
  await typeKeys();
  // Up to one frame passes before the next begins, and that one must end in time.
  return (await times.jsonValue()).filter((ms) => ms > 2000 / 60).length;
}
