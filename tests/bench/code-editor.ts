import type { Browser, Page } from "playwright-core";
import { serveGallery } from "../helpers/gallery.ts";
import type { Figure } from "./bench.ts";
import { countLateKeys } from "./meters/late-keys.ts";
import { median } from "./meters/median.ts";

/** So many lines of TypeScript, some 60 characters each. */
export function sourceLines(count: number, name = "value"): string[] {
  return Array.from(
    { length: count },
    (_, line) => `export const ${name}${line} = compute(${line}, "some text", true);`,
  );
}

/** What large files cost in the editor and in the viewer of diffs. */
export async function measureCodeEditor(browser: Browser): Promise<Figure[]> {
  const gallery = await serveGallery();
  const context = await browser.newContext({ locale: "en-US" });
  const page = await context.newPage();
  // The functions below come compiled, with calls of a helper that the page does not have.
  await page.addInitScript("globalThis.__name = (value) => value");
  await page.goto(gallery.url);
  // Neither the other samples nor the fields, which lay out all their text, are the subject.
  await page.addStyleTag({
    content: 'main section:not([aria-label="Code"]), textarea, output { display: none !important }',
  });
  await page.getByTestId("code-editor").getByText("export", { exact: true }).waitFor();
  const figures = [
    {
      name: "Keys in a file of 1 MB not in the next frame, of 100",
      value: await lateKeys(page),
      limit: 5,
    },
    {
      name: "A diff of 5,000 lines opens, in one change",
      value: await openDiffMs(page, 2500),
      limit: 100,
      unit: " ms",
    },
    {
      name: "A diff of 5,000 lines opens, in 2,500 changes",
      value: await openDiffMs(page, 1),
      limit: 100,
      unit: " ms",
    },
  ];
  await context.close();
  await gallery.close();
  return figures;
}

async function lateKeys(page: Page): Promise<number> {
  await page.evaluate(fillField, { label: "Text", text: sourceLines(18_000).join("\n") });
  await page.getByTestId("code-editor").locator(".cm-line").nth(5).click();
  return countLateKeys(page);
}

async function openDiffMs(page: Page, linesInAChange: number): Promise<number> {
  const lines = sourceLines(2500);
  const older = sourceLines(2500, "older");
  const diff = ["@@ -1,2500 +1,2500 @@"];
  for (let from = 0; from < lines.length; from += linesInAChange) {
    const run = (sign: string, all: string[]) =>
      all.slice(from, from + linesInAChange).map((line) => sign + line);
    diff.push(`@@ -${from + 1} +${from + 1} @@`, ...run("-", older), ...run("+", lines));
  }
  await page.getByTestId("file-viewer").scrollIntoViewIfNeeded();
  await page.evaluate(fillField, { label: "Viewed text", text: lines.join("\n") });
  const times: number[] = [];
  for (let round = 0; round < 5; round++) {
    await page.evaluate(fillField, { label: "Unified diff", text: "" });
    times.push(await page.evaluate(fillField, { label: "Unified diff", text: diff.join("\n") }));
    await page.getByTestId("file-viewer").getByText("older0", { exact: true }).waitFor();
  }
  return median(times);
}

/** Runs in the page; answers how long it took until the next frame was painted. */
async function fillField({ label, text }: { label: string; text: string }): Promise<number> {
  const field = document.querySelector(`textarea[aria-label="${label}"]`);
  // Past the setter by which React tells its own changes from the user's.
  Reflect.set(HTMLTextAreaElement.prototype, "value", text, field);
  const startedAt = performance.now();
  field?.dispatchEvent(new Event("input", { bubbles: true }));
  await new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)));
  return performance.now() - startedAt;
}
