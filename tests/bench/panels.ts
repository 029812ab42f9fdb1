import { setTimeout as wait } from "node:timers/promises";
import type { Browser, Page } from "playwright-core";
import { PanelContentKey, type PanelSpec } from "#shared/types/overlay.ts";
import { DesktopKeyboard } from "../helpers/desktop-keyboard.ts";
import { DesktopProgram } from "../helpers/desktop-program.ts";
import { panelsOf } from "../helpers/page/panels.ts";
import { startWithApp } from "../helpers/page/sample-app.ts";
import { signIn } from "../helpers/page/sign-in.ts";
import { emptyThread, messageBox } from "../helpers/page/thread-pane.ts";
import type { ServiceProcess } from "../helpers/service-process.ts";
import type { Figure } from "./bench.ts";
import { chromiumTraffic } from "./meters/chromium-traffic.ts";
import { median } from "./meters/median.ts";

const rounds = 15;
const views = 50;

const anchor = { x: 300, y: 200, width: 80, height: 30 };
const menu: PanelSpec = {
  ...{ id: "menu", kind: "menu", anchor, contentKey: PanelContentKey.BrowserMenu },
  contentProps: { items: [{ type: "item", id: "replace", label: "Replace" }] },
};
const dialog: PanelSpec = {
  ...{ id: "dialog", kind: "modal", contentKey: PanelContentKey.ConfirmDialog },
  contentProps: { title: "Replace the file?" },
};
const tooltip: PanelSpec = { id: "tip", kind: "tooltip", anchor, text: "What it does" };

/** What it costs that panels lie in a view of their own, and that each page of a window has its keys. */
export async function measurePanels(browser: Browser, service: ServiceProcess): Promise<Figure[]> {
  const program = new DesktopProgram(service.url, service.data);
  const traffic = chromiumTraffic(program);
  const context = await browser.newContext({ baseURL: service.url });
  try {
    const { page, app } = await startWithApp(program);
    await app.getByRole("textbox").waitFor();
    const web = await context.newPage();
    await signIn(web);
    await emptyThread(web).waitFor();

    return [
      {
        name: "A menu above an app to one of the web client",
        value: await compareMenus(page, web),
        limit: 2,
      },
      ...(await countMoves(page)),
      ...(await countMessages(program, page, app, traffic)),
    ];
  } finally {
    await context.close();
    await program.remove();
  }
}

/** In turns, so that whatever else the machine does hits both. */
async function compareMenus(page: Page, web: Page): Promise<number> {
  const above: number[] = [];
  const inPage: number[] = [];
  // The first one of each brings the code.
  for (let round = 0; round <= rounds; round++) {
    above.push(await paintMenu(page));
    inPage.push(await paintMenu(web));
  }
  return median(above.slice(1)) / median(inPage.slice(1));
}

/** From the click on its button until it is painted, in milliseconds. */
async function paintMenu(page: Page): Promise<number> {
  const panels = await panelsOf(page);
  const painted = panels.evaluate(async () => {
    do await new Promise(requestAnimationFrame);
    while (!document.querySelector("[role=menu]")?.checkVisibility());
    await new Promise(requestAnimationFrame);
    return performance.timeOrigin + performance.now();
  });
  const button = page.getByRole("button", { name: "Account", exact: true });
  const startedAt = await button.evaluate((element: HTMLElement) => {
    const clickedAt = performance.timeOrigin + performance.now();
    element.click();
    return clickedAt;
  });
  const ms = (await painted) - startedAt;
  await panels.getByRole("menu").press("Escape");
  await panels.getByRole("menu").waitFor({ state: "detached" });
  return ms;
}

/** How often the view of the panels changes its place; its page hears of each. */
async function countMoves(page: Page): Promise<Figure[]> {
  const panels = await panelsOf(page);
  await panels.evaluate(() => {
    Object.assign(window, { moves: 0 });
    window.host?.onHostBounds?.(() => {
      (window as unknown as { moves: number }).moves++;
    });
  });
  const moves = () => panels.evaluate(() => (window as unknown as { moves: number }).moves);
  await open(page, tooltip);
  await panels.getByRole("tooltip").waitFor();
  await wait(500);
  const withTooltip = await moves();
  await open(page, menu);
  await panels.getByRole("menu").waitFor();
  await wait(500);
  const withMenu = await moves();
  // As its user chooses an entry that asks a question.
  await page.evaluate(async (spec) => {
    const { overlay } = window.tovane ?? {};
    await overlay?.closePanel("menu", "select");
    await overlay?.openPanel(spec);
  }, dialog);
  await panels.getByRole("dialog").waitFor();
  await wait(500);
  const withDialog = await moves();
  await close(page, dialog);
  if (withTooltip === 0) throw new Error("The tooltip has no view");
  return [
    {
      name: "Moves of the view for a menu over a tooltip",
      value: withMenu - withTooltip,
      limit: 1,
    },
    { name: "Moves for the dialog that follows it", value: withDialog - withMenu, limit: 0 },
  ];
}

async function countMessages(
  program: DesktopProgram,
  page: Page,
  app: Page,
  traffic: ReturnType<typeof chromiumTraffic>,
): Promise<Figure[]> {
  const reportFocus = () =>
    page.evaluate(() => {
      const nobody = { activeTabKind: null, browserTabId: null, previewId: null };
      // The shell hides what isn't named, and the app is typed into below.
      const shown = window.__TOVANE_RUNTIME__?.panes.all.flatMap(
        ({ activeTab }) => activeTab?.id ?? [],
      );
      const state = { ...nobody, visibleBrowserTabIds: [], visibleAppPreviewIds: shown ?? [] };
      for (let report = 0; report < 100; report++) {
        window.tovane?.focus?.reportState({ ...state, omniboxFocused: false });
      }
    });
  await reportFocus();
  const reports = await traffic.during(reportFocus);
  if (reports.told < 100) throw new Error("The shell has not heard of the focus");

  await app.getByRole("textbox").click();
  const keyboard = await DesktopKeyboard.of(program);
  const typing = await traffic.during(() => keyboard.type("word ".repeat(20)));
  keyboard.close();
  if ((await app.getByRole("textbox").inputValue()).length < 100) throw new Error("Not typed");

  let key = 0;
  const changeKeys = () =>
    page.evaluate((name) => window.tovane?.syncShortcutKeys?.(["ctrl+k", name]), `f${++key}`);
  /** The least of some changes: what else the program has to say can only add to it. */
  const countSent = async () => {
    const counts: number[] = [];
    for (let change = 0; change < 3; change++) counts.push((await traffic.during(changeKeys)).sent);
    return Math.min(...counts);
  };
  const alone = await countSent();
  await page.evaluate(() => window.tovane?.windowOps?.newWindow());
  const other = (await program.windows(2)).find((one) => one !== page);
  await messageBox(other as Page).waitFor();
  await (other as Page).evaluate(
    async ([url, count]) => {
      for (let view = 0; view < Number(count); view++) {
        const request = { tabId: `view-${view}`, url: String(url), partition: "views" };
        await window.tovane?.app?.createView(request);
      }
    },
    [`${program.serviceUrl}/health`, views],
  );
  await wait(3000);
  const besideViews = await countSent();
  if (alone === 0) throw new Error("No page has heard of the keys");
  return [
    { name: "Calls to Chromium for 100 equal reports of the focus", value: reports.sent, limit: 0 },
    { name: "Messages to the shell for 100 letters in an app", value: typing.keys, limit: 0 },
    {
      name: `Messages to ${views} views of another window for a change of keys`,
      value: besideViews - alone,
      limit: 0,
    },
  ];
}

function open(page: Page, spec: PanelSpec) {
  return page.evaluate((spec) => window.tovane?.overlay?.openPanel(spec), spec);
}

function close(page: Page, { id }: PanelSpec) {
  return page.evaluate((id) => window.tovane?.overlay?.closePanel(id), id);
}
