/*
 * Clicks, hovers, drags, types and hands files to pages, mostly by running scripts in the frame
 * that is meant. Most operations go through onSeenPage, find their frame with frameOf and then run
 * one script there, whose result decides between success and a refusal. Clicks that hit an
 * embedded document are passed on to the frame lying there. Hovering falls back to a real mouse
 * event, and Tab and interrupting go through the debugging protocol.
 */
import type { PageFrame, Point, WebContents } from "#platform/desktop/contract.ts";
import { type PagePoint, pastedEditors } from "#shared/types/browser-engine.ts";
import { pressKeyInPage, typeAtCaret } from "./beside/keyboard.ts";
import {
  dragBetween,
  holdsPoint,
  hoverUnseen,
  type PressOutcome,
  pressAt,
} from "./beside/pointer.ts";
import { scriptOf } from "./beside/script-of.ts";
import type { PageOperations } from "./contract.ts";
import type { EngineTabs, SeenPage } from "./engine-tabs.ts";
import { handedInFiles } from "./handed-in-files.ts";
import { Refusal } from "./operations.ts";
import { protocolOf } from "./protocol.ts";

/**
 * The bit for Shift in the modifiers of Input.dispatchKeyEvent.
 */
const shiftKey = 8;

/** It has an editor for each paragraph: lines that are written there become one, and those that are pasted stay. */
const editorsOfParagraphs = ".block-editor-rich-text__editable";

type Input = Pick<
  PageOperations,
  "click" | "hover" | "drag" | "typeText" | "pressKeys" | "attachUpload" | "interrupt" | "pressTab"
>;

/** Uses a page in the user's place, beside whatever the user does meanwhile. */
export function createInput(tabs: EngineTabs): Input {
  return {
    click: (context, { x, y, frameId, button = "left", count = 1 }) =>
      tabs.onSeenPage(context, async (page) => {
        const press = (frame: PageFrame, point: Point) => {
          const script = scriptOf(pressAt, point.x, point.y, { button, count });
          return frame.executeJavaScript(script, true) as Promise<PressOutcome>;
        };
        const outcome = await press(await frameOf(page, frameId), { x, y });
        if (outcome === null) throw new Refusal("failed", "Nothing lies there");
        // The script has met an embedded document at this point, so the click has to be made by a
        // script in that one.
        if (outcome === "frame") await pressEmbedded(page, { x, y, frameId }, press);
      }),
    hover: (context, { x, y, frameId }) =>
      tabs.onSeenPage(context, async (page) => {
        const frame = await frameOf(page, frameId);
        if (await frame.executeJavaScript(scriptOf(hoverUnseen, x, y))) return;
        // The mouse event needs a place in the page, while x and y count from the frame's corner:
        // a corner at (100, 50) and a point at (10, 20) give (110, 70).
        const corner = await frame.corner();
        const place = { x: corner.x + x, y: corner.y + y };
        page.sendInputEvent({ type: "mouseMove", ...place, movementX: 0, movementY: 0 });
      }),
    drag: (context, { from, to, frameId }) =>
      tabs.onSeenPage(context, async (page) => {
        const frame = await frameOf(page, frameId);
        const isDone = await frame.executeJavaScript(scriptOf(dragBetween, from, to), true);
        if (!isDone) throw new Refusal("failed", "Nothing lies there");
      }),
    typeText: (context, { text, frameId }) =>
      tabs.onSeenPage(context, async (page) => {
        const frame = await frameOf(page, frameId);
        // A single line would lose by it, as what is pasted there is read as Markdown: of "2*3*4" it makes 234.
        const hasLines = /\S\s*\n\s*\S/.test(text);
        // True only if text stands on both sides of a line break: "a\n\nb" has lines, "a\n" has
        // not.
        const pasted = hasLines ? `${pastedEditors}, ${editorsOfParagraphs}` : pastedEditors;
        const script = scriptOf(typeAtCaret, text, pasted);
        return (await frame.executeJavaScript(script, true)) === true;
      }),
    pressKeys: (context, { keys, frameId }) =>
      tabs.onSeenPage(context, async (page) => {
        const frame = await frameOf(page, frameId);
        // One after another, as a key may change what the next one acts on.
        for (const key of keys) {
          await frame.executeJavaScript(scriptOf(pressKeyInPage, key), true);
        }
      }),
    attachUpload: async (context, { script, paths, frameId }) => {
      // Begun before the page is asked for, so that the slow part is over when onSeenPage looks at
      // it.
      const files = handedInFiles(paths);
      // A disk in a network may be silent for long, and the page change meanwhile.
      await files.catch(() => {});
      // The catch above only waits. A refusal of the files is thrown by the second await in here,
      // after the frame has been found.
      return tabs.onSeenPage(context, async (page) => {
        await (await frameOf(page, frameId)).chooseFiles(script, await files);
      });
    },
    interrupt: (context) =>
      tabs.run(context, async ({ view }) => {
        // Ends the script that is running in the page. A tab without a view has none to end.
        if (view) await protocolOf(view.page).send("Runtime.terminateExecution");
      }),
    pressTab: (context, isBackwards) =>
      tabs.onPage(context, async (page) => {
        const key = { key: "Tab", code: "Tab", windowsVirtualKeyCode: 9 };
        const press = { ...key, modifiers: isBackwards ? shiftKey : 0 };
        // Sent as a key of the browser, so that it moves the focus itself, which a key event made
        // by a script would not do. A raw key down enters no character, and the key up must follow
        // with the same modifiers.
        await protocolOf(page).send("Input.dispatchKeyEvent", { type: "rawKeyDown", ...press });
        await protocolOf(page).send("Input.dispatchKeyEvent", { type: "keyUp", ...press });
      }),
  };
}

/** The page's own document unless another one is named. */
export async function frameOf(
  page: Pick<WebContents, "frames">,
  frameId?: string,
): Promise<PageFrame> {
  const frames = await page.frames();
  const frame = frameId ? frames.find(({ id }) => id === frameId) : frames[0];
  // A named frame that is gone is refused; falling back to the page's own document would act in
  // the wrong place.
  if (!frame) throw new Refusal("browser_ref_stale", "This part of the page is gone");
  return frame;
}

/** In the embedded document that lies there; the innermost come last. */
async function pressEmbedded(
  page: SeenPage,
  { x, y, frameId }: PagePoint,
  press: (frame: PageFrame, point: Point) => Promise<PressOutcome>,
) {
  // The point counts from the named frame, so its corner is added to get a place in the page. Each
  // candidate's corner is then taken off again: with left 20, x 300 and a corner at 250, the point
  // lies at 70 in that frame.
  const { x: left, y: top } = await (await frameOf(page, frameId)).corner();
  // From the innermost outwards, as an outer document would only answer "frame" again.
  for (const frame of (await page.frames()).toReversed()) {
    const corner = await frame.corner().catch(() => null);
    if (!corner) continue;
    const point = { x: left + x - corner.x, y: top + y - corner.y };
    const isInside = await frame.executeJavaScript(scriptOf(holdsPoint, point.x, point.y));
    // A frame that doesn't hold the point is passed over without a press. Any outcome but
    // "pressed" goes on to the next frame, and if none takes the press, the refusal below tells
    // so.
    if (isInside && (await press(frame, point)) === "pressed") return;
  }
  throw new Refusal("failed", "Nothing lies there");
}
