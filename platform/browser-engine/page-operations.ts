import type { PageFrame, WebContents } from "#platform/desktop/contract.ts";
import { atMost } from "./at-most.ts";
import { insertStyle, leaveFullscreen, wouldLoseText } from "./beside/page-scripts.ts";
import { scriptOf } from "./beside/script-of.ts";
import { isConnected } from "./connections.ts";
import type { PageOperations } from "./contract.ts";
import type { EngineTabs } from "./engine-tabs.ts";
import { createInput, frameOf } from "./input.ts";
import { whileSilent } from "./while-silent.ts";

/** A page that stands still for so long can't say whether it would lose something. */
const questionMs = 3000;

/** An advertisement may be busy for as long as it shows. */
const embeddedQuestionMs = 1000;

const embeddedMs = 3000;

export function createPageOperations(tabs: EngineTabs): PageOperations {
  return {
    runScript: (context, { script, world, frameId, paints }) =>
      tabs.onPage(context, async (page) => {
        if (world === "page" && !frameId) return page.executeJavaScript(script);
        const frame = await frameOf(page, frameId);
        const run = () => frame.executeJavaScript(script);
        return paints ? whileSilent(page, () => page.whilePainting(run)) : run();
      }),
    runInFrames: (context, { script }) =>
      tabs.onPage(context, async (page) => {
        const [own, ...embedded] = await page.frames();
        const run = async (frame: PageFrame) => {
          return { frameId: frame.id, value: await frame.executeJavaScript(script) };
        };
        // Other sites have processes of their own, and one that stands still holds up no other.
        const others = embedded.map((frame) =>
          atMost(
            embeddedMs,
            run(frame).catch(() => null),
          ),
        );
        const values = await Promise.all([...(own ? [run(own)] : []), ...others]);
        return values.filter((value) => value !== null);
      }),
    insertCss: (context, css) =>
      tabs.onPage(context, async (page) => {
        await runInPage(page, scriptOf(insertStyle, css));
      }),
    ...createInput(tabs),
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
    asksBeforeLeaving: (context, { comesBack = false, ignoresCalls = !comesBack } = {}) =>
      tabs.run(context, async ({ isHanging, view }) => {
        if (!view || view.page.isCrashed() || isHanging) return false;
        return asksInTime(view.page, { comesBack, ignoresCalls });
      }),
  };
}

/** In the page's own document, beside its scripts. */
async function runInPage(page: WebContents, script: string): Promise<unknown> {
  const [frame] = await page.frames();
  return frame?.executeJavaScript(script);
}

/** The first document that would lose something settles it. Null when the page's own one does not answer. */
async function asksInTime(
  page: WebContents,
  { comesBack, ignoresCalls }: { comesBack: boolean; ignoresCalls: boolean },
): Promise<boolean | null> {
  const script = scriptOf(wouldLoseText, comesBack);
  const ask = async () => {
    const [own, ...embedded] = await page.frames();
    const answers = embedded.map((frame) =>
      atMost(embeddedQuestionMs, frame.executeJavaScript(script)),
    );
    if (own) answers.push(own.executeJavaScript(script));
    if (!ignoresCalls) answers.push(isConnected(page));
    const agreed = answers.map(async (answer) => {
      if (!(await answer)) throw new Error("Nothing would be lost");
      return true;
    });
    return Promise.any(agreed);
  };
  return atMost(
    questionMs,
    ask().catch(() => false),
  );
}
