/*
 * Starts two desktop programs, one to hold 50 logins and one 5,000, and compares how fast the list
 * of logins appears in them. The first program also serves for the figures on loaded code,
 * requests and page speed, and those come before logins are added or the timed sign-in page is
 * opened. An OpenWindow ties together the program's own page, the web page inside it and a growing
 * record of requests. Timings alternate between the two sides, so that a slow moment of the
 * machine does not fall on one alone.
 */
import type { Page } from "playwright-core";
import { DesktopProgram } from "../helpers/desktop-program.ts";
import { panelsOf } from "../helpers/page/panels.ts";
import { emptyThread } from "../helpers/page/thread-pane.ts";
import { siteOn } from "../helpers/page/web-pages.ts";
import type { ServiceProcess } from "../helpers/service-process.ts";
import type { Figure } from "./bench.ts";
import { median } from "./meters/median.ts";

const rounds = 15;

/** What it costs web pages, and their user, that the vault can sign in to them. */
export async function measurePasswords({ url, data }: ServiceProcess): Promise<Figure[]> {
  const site = siteOn(url);
  // The order matters: windows is filled in the same order, and an index from here picks the
  // matching window below.
  const programs = [50, 5000].map((count) => ({
    count,
    program: new DesktopProgram(url, data),
    times: [] as number[],
  }));
  try {
    const windows = [];
    for (const { program } of programs) windows.push(await openWindow(program));
    const [first] = windows as [OpenWindow, OpenWindow];
    const figures = await measurePages(first, site);
    for (const [at, { count }] of programs.entries()) {
      const { page, view } = windows[at] as OpenWindow;
      await addLogins(page, site, count);
      await view.goto(`${site}/sign-in`);
      await page.waitForTimeout(3000);
    }
    // In turn, since others use the machine too.
    for (let round = 0; round < rounds; round++) {
      for (const [at, { times }] of programs.entries())
        times.push(await timeList(windows[at] as OpenWindow));
    }
    // The defaults only satisfy the types, as two programs give two medians. Medians of 50 ms and
    // 60 ms make 1.2, which is just the limit.
    const [few = 1, many = 0] = programs.map(({ times }) => median(times));
    return [
      ...figures,
      { name: "The list with 5,000 logins, as against 50", value: many / few, limit: 1.2 },
    ];
  } finally {
    for (const { program } of programs) await program.remove();
  }
}

interface OpenWindow {
  page: Page;
  view: Page;
  loadedCode: number;
  /** An entry for each request for the list of logins. */
  asked: string[];
}

async function openWindow(program: DesktopProgram): Promise<OpenWindow> {
  await program.storeAccount();
  const page = await program.start();
  await emptyThread(page).waitFor();
  // Playwright sends a function to the page as source text, so a __name helper that the text calls
  // has to exist there. This one hands the value back unchanged, and goes over as a string so that
  // it needs no helper itself.
  await page.evaluate("globalThis.__name = (value) => value");
  await page.waitForTimeout(3000);
  // Counted before the first web page is opened, so that only what the start itself loads is in
  // it.
  const loadedCode = await countOwnCode(page);
  const asked: string[] = [];
  // Listens before the web page opens, so that its first requests count too. The array goes on
  // growing after this function has returned.
  page.on("request", (request) => {
    if (request.url().endsWith("/secrets/fill")) asked.push(request.url());
  });
  await page.evaluate(
    (url) => window.__TOVANE_RUNTIME__?.browser.openUrl({ url }),
    `${siteOn(program.serviceUrl)}/dark`,
  );
  return { page, view: await program.view(), loadedCode, asked };
}

async function measurePages(
  { page, view, loadedCode, asked }: OpenWindow,
  site: string,
): Promise<Figure[]> {
  await view.getByRole("heading").first().click();
  const busy = await timeBusyPage(page, view);
  // Kept as a number now, because the sign-in pages below add to the same array.
  const askedEarly = asked.length;
  for (const host of ["one", "two", "accounts.one"]) {
    // Swaps the first "one" in the address: the first round leaves it as it is, the third puts
    // "accounts." before it.
    await view.goto(`${site.replace("one", host)}/sign-in`);
    await view.getByLabel("Name").click();
    await page.waitForTimeout(500);
  }
  // The array still holds the early requests, so the limit of 1 covers the whole run: one request
  // has to serve the three sites.
  return [
    { name: "Files of it that a start loads", value: loadedCode, limit: 0 },
    { name: "Requests for logins before the first sign-in", value: askedEarly, limit: 0 },
    { name: "Requests for logins by three sites", value: asked.length, limit: 1 },
    {
      name: "Time of a page that adds and removes 10,000 elements, as against without it",
      value: busy,
      limit: 1.05,
    },
  ];
}

const countOwnCode = (page: Page): Promise<number> =>
  page.evaluate(
    () =>
      performance
        .getEntriesByType("resource")
        .filter(({ name }) => /form-filling|password-save-prompt/.test(name)).length,
  );

/**
 * Flips the setting and cannot set a given state, so callers have to keep track of which state
 * they are in.
 */
const toggle = (page: Page) =>
  page.evaluate(() => window.__TOVANE_RUNTIME__?.passwordFill.toggleEnabled());

/** In turn with and without it, since others use the machine too. */
async function timeBusyPage(page: Page, view: Page): Promise<number> {
  const times: [on: number[], off: number[]] = [[], []];
  // Even rounds fill the first list and odd ones the second, which counts on the setting being on
  // at the start. The 30 rounds give 15 times each, and 30 flips leave the setting as it was for
  // the sign-in pages that follow.
  for (let round = 0; round < rounds * 2; round++) {
    times[round % 2]?.push(await view.evaluate(changeManyElements));
    await toggle(page);
    await page.waitForTimeout(200);
  }
  // The fastest run is the one least disturbed by other work. Fastest runs of 42 ms with it and 40
  // ms without make 1.05.
  const [on, off] = times.map((each) => Math.min(...each));
  return (on ?? 0) / (off ?? 1);
}

/**
 * Runs in the web page, so it can use nothing from outside its own body.
 */
function changeManyElements(): number {
  const from = performance.now();
  const form = document.createElement("form");
  document.body.append(form);
  for (let count = 0; count < 10_000; count++) {
    // One element in ten is a field, which makes 1,000 inputs among 9,000 paragraphs.
    const type = count % 10 === 0 ? "input" : "p";
    form.append(Object.assign(document.createElement(type), { className: "new" }));
  }
  // Reading the height forces a layout. Without it the elements could come and go before the
  // browser had laid them out, and that work would be missing from the time.
  void document.body.offsetHeight;
  while (form.firstChild) form.firstChild.remove();
  form.remove();
  void document.body.offsetHeight;
  return performance.now() - from;
}

/** Until there are so many. The first is for the site. */
async function addLogins(page: Page, site: string, count: number) {
  await page.evaluate(
    async ([site, count]) => {
      const { api, db, space } = window.__TOVANE_RUNTIME__ ?? {};
      const types = ["url", "username", "password"] as const;
      const fields = types.map((type) => ({ key: type, source: "payload", type }));
      const add = (number: number) => {
        const url = number === 0 ? site : `https://site-${number}.test/sign-in`;
        const payload = { url, username: "ada", password: "open sesame" };
        const json = { type: "login", name: `Site ${number}`, payload, fields };
        return api?.rpc.post(`/spaces/${space?.currentSpaceId}/secrets`, { json });
      };
      // Counts in the page's own database, not at the service.
      const countRows = async () =>
        Number((await db?.getAll("SELECT count(*) AS n FROM secrets"))?.[0]?.n);
      // Starts at the number of rows there are, so an empty table gets 0 to 49 first and 5,000
      // logins take 100 batches. Whole batches are sent, so a start that is no multiple of 50 ends
      // above the count.
      for (let number = await countRows(); number < count; number += 50)
        await Promise.all(Array.from({ length: 50 }, (_, place) => add(number + place)));
      // The posts go to the service, and their rows reach the local table later.
      while ((await countRows()) < count) await new Promise((resolve) => setTimeout(resolve, 100));
    },
    [site, count] as const,
  );
}

/** From a click into the name until the list is painted. */
async function timeList({ page, view }: OpenWindow): Promise<number> {
  const panels = await panelsOf(page);
  // Not awaited here, since it ends only after the click below. The same holds for the listener
  // that follows.
  const seenAt = panels.evaluate(async () => {
    while (!document.querySelector("[role=option]"))
      await new Promise((resolve) => requestAnimationFrame(resolve));
    // The two pages count from different origins, so each adds its own to get times that can be
    // subtracted.
    return performance.timeOrigin + performance.now();
  });
  const pressedAt = view.evaluate(
    () =>
      new Promise<number>((resolve) =>
        addEventListener("click", () => resolve(performance.timeOrigin + performance.now()), {
          once: true,
          capture: true,
        }),
      ),
  );
  await view.getByLabel("Name").click();
  const time = (await seenAt) - (await pressedAt);
  // Typing a password makes the list go away. An option left over would end the next round's wait
  // at once.
  await view.getByLabel("Password").press("a");
  await panels.getByRole("option").first().waitFor({ state: "detached" });
  return time;
}
