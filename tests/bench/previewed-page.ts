import type { Browser, Page } from "playwright-core";
import { injectFileHostBridge } from "#shared/file-host-bridge/file-host-bridge.ts";
import type { Figure } from "./bench.ts";
import { median } from "./meters/median.ts";

const rounds = 9;
const roundMs = 1_000;

/** Each frame changes a text in ten, and with one of them the height of the page. */
const restlessPage = `<!doctype html>
<style>li { display: inline-block; width: 60px } [data-odd] { color: teal }</style>
<ul>${"<li><b>0</b></li>".repeat(2_500)}</ul>
<script>
  const texts = document.querySelectorAll("b");
  var changes = 0;
  requestAnimationFrame(function change() {
    changes++;
    for (let place = changes % 10; place < texts.length; place += 10) {
      texts[place].textContent = changes;
      texts[place].toggleAttribute("data-odd");
    }
    document.querySelector("ul").style.paddingTop = (changes % 50) + "px";
    requestAnimationFrame(change);
  });
</script>`;

/** What the script inside a previewed document costs it. */
export async function measurePreviewedPage(browser: Browser): Promise<Figure[]> {
  const page = await browser.newPage();
  const kept: number[] = [];
  // In turns, so that whatever else the machine does hits both.
  while (kept.length < rounds) {
    const bare = await framesOf(page, restlessPage);
    kept.push((await framesOf(page, injectFileHostBridge(restlessPage))) / bare);
  }
  await page.close();
  return [
    {
      name: "Frames that a page of 5,000 elements loses to our script",
      value: 100 * (1 - median(kept)),
      limit: 10,
      unit: " %",
    },
  ];
}

async function framesOf(page: Page, html: string): Promise<number> {
  await page.setContent('<iframe sandbox="allow-scripts" width="1280" height="700"></iframe>');
  await page.locator("iframe").evaluate((frame, text) => frame.setAttribute("srcdoc", text), html);
  const inside = page.frameLocator("iframe").locator(":root");
  const countAfter = (ms: number) =>
    inside.evaluate(
      (_, wait) =>
        new Promise<number>((go) => setTimeout(() => go(Reflect.get(window, "changes")), wait)),
      ms,
    );
  // The start of a page has costs of its own.
  const before = await countAfter(700);
  return (await countAfter(roundMs)) - before;
}
