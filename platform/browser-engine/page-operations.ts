import type { WebContents } from "#platform/desktop/contract.ts";
import { insertStyle, leaveFullscreen, wouldLoseText } from "./beside/page-scripts.ts";
import { scriptOf } from "./beside/script-of.ts";
import type { PageOperations } from "./contract.ts";
import type { EngineTabs } from "./engine-tabs.ts";
import { pressKey } from "./keys.ts";
import { protocolOf } from "./protocol.ts";

/** A page that stands still can't say whether it would lose something. */
const questionMs = 1000;

export function createPageOperations(tabs: EngineTabs): PageOperations {
  return {
    runScript: (context, { script, world }) =>
      tabs.onPage(context, async (page) => {
        if (world === "page") return page.executeJavaScript(script);
        return runInPage(page, script);
      }),
    insertCss: (context, css) =>
      tabs.onPage(context, async (page) => {
        await runInPage(page, scriptOf(insertStyle, css));
      }),
    click: (context, { x, y }) =>
      tabs.onSeenPage(context, async (page) => {
        const press = { x, y, button: "left", clickCount: 1 };
        const send = (type: string, params: object) =>
          protocolOf(page).send("Input.dispatchMouseEvent", { type, ...params });
        await send("mouseMoved", { x, y });
        await send("mousePressed", press);
        await send("mouseReleased", press);
      }),
    typeText: (context, text) =>
      tabs.onSeenPage(context, async (page) => {
        await protocolOf(page).send("Input.insertText", { text });
      }),
    pressKeys: (context, keys) =>
      tabs.onSeenPage(context, async (page) => {
        for (const key of keys) await pressKey(protocolOf(page), key);
      }),
    editAction: (context, action) => tabs.onPage(context, (page) => page[action]()),
    setZoom: (context, level) => tabs.run(context, (tab) => tab.setZoom(level)),
    getZoom: (context) => tabs.run(context, ({ zoomLevel }) => zoomLevel),
    setAudioMuted: (context, muted) => tabs.run(context, (tab) => tab.setMuted(muted)),
    openDevTools: (context) => tabs.onPage(context, (page) => page.openDevTools()),
    toggleDevTools: (context) =>
      tabs.onPage(context, (page) =>
        page.isDevToolsOpened() ? page.closeDevTools() : page.openDevTools(),
      ),
    exitFullscreen: (context) =>
      tabs.run(context, async ({ view }) => {
        if (view) await runInPage(view.page, scriptOf(leaveFullscreen));
      }),
    asksBeforeLeaving: (context) =>
      tabs.run(context, async ({ view }) => {
        if (!view || view.page.isCrashed()) return false;
        return asksInTime(view.page);
      }),
  };
}

/** In the page's own document, beside its scripts. */
async function runInPage(page: WebContents, script: string): Promise<unknown> {
  const [frame] = await page.frames();
  return frame?.executeJavaScript(script);
}

async function asksInTime(page: WebContents): Promise<boolean> {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const tooLate = new Promise<boolean>((resolve) => {
    timer = setTimeout(() => resolve(false), questionMs);
  });
  const ask = async () => {
    const frames = await page.frames();
    const script = scriptOf(wouldLoseText);
    const answers = await Promise.all(frames.map((frame) => frame.executeJavaScript(script)));
    return answers.includes(true);
  };
  const answer = ask().catch(() => false);
  return Promise.race([answer, tooLate]).finally(() => clearTimeout(timer));
}
