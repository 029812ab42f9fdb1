import type { Page } from "playwright-core";
import { ask } from "#platform/service/test-requests.ts";
import { signIn } from "../helpers/page/sign-in.ts";
import type { Figure } from "./bench.ts";
import { openProfile } from "./meters/browser-profile.ts";
import { median } from "./meters/median.ts";

declare global {
  interface Window {
    /** Resolves with the time at which a space is open, and nothing covers it. */
    benchStands(space: string): Promise<number>;
  }
}

const rounds = 11;
/** All that the service answers, but for the pages themselves. */
const apiPaths = ["/auth/*", "/account/*", "/sync*", "/spaces*", "/chat/*"];

/** How much a slow service holds up a reload, and a change to another account. */
export async function measureAccounts(url: string): Promise<Figure[]> {
  const delayAnswers = async (delayMs: number) => {
    for (const method of ["GET", "POST"]) {
      for (const path of apiPaths) {
        await ask(url, "POST /dev/faults", {
          method,
          path,
          ...(delayMs ? { delayMs } : { times: 0 }),
        });
      }
    }
  };
  const profile = await openProfile(url);
  try {
    const page = await profile.context.newPage();
    await page.addInitScript(noteWhenItStands);
    await signIn(page, { spaces: ["Work"] });
    await signIn(page, { spaces: ["Home"] });

    const reloads: [number[], number[]] = [[], []];
    // In turns, so that whatever else the machine does hits both.
    for (let round = 0; round < 2 * rounds; round++) {
      await delayAnswers((round % 2) * 2000);
      await page.reload({ waitUntil: "commit" });
      reloads[round % 2]?.push(await page.evaluate(() => window.benchStands("Home")));
    }

    await delayAnswers(0);
    await delayAnswers(100);
    const changes: number[] = [];
    for (let round = 0; round < rounds; round++) {
      changes.push(await changeTo(page, round % 2 ? "Home" : "Work"));
    }
    const [prompt, slow] = reloads.map(median) as [number, number];
    return [
      { name: "A reload with answers 2 s late to one without", value: slow / prompt, limit: 1.1 },
      {
        name: "To another account, with answers 100 ms late",
        value: median(changes),
        limit: 450,
        unit: " ms",
      },
    ];
  } finally {
    await delayAnswers(0);
    await profile.close();
  }
}

/** From the click on a space in the account gate to the end of the gate's handoff. */
async function changeTo(page: Page, space: string): Promise<number> {
  await page.evaluate(() => window.__TOVANE_RUNTIME__?.accountGate.show());
  const row = page.locator(".is-blocking").getByRole("button", { name: space });
  return row.evaluate(async (button: HTMLElement, name) => {
    const clickedAt = performance.now();
    button.click();
    return (await window.benchStands(name)) - clickedAt;
  }, space);
}

/** Runs in the page before its own scripts. */
function noteWhenItStands() {
  window.benchStands = async (space) => {
    const stands = () =>
      document.querySelector(`nav [aria-description="${space}"]`) &&
      !document.querySelector(".is-blocking") &&
      !window.__TOVANE_RUNTIME__?.accountGate.completing;
    while (!stands()) await new Promise((resolve) => setTimeout(resolve));
    return performance.now();
  };
}
