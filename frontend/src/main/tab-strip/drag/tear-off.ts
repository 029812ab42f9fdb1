import { observableRef, runInAction } from "mobx";
import { failureText } from "#shared/runtime/ground/api/failure-text.ts";
import { type Disposer, Disposers } from "#shared/runtime/ground/stores/disposers.ts";
import type { OpenTab } from "#shared/runtime/workspace/tabs/open-tab.ts";
import type { TabsStore } from "#shared/runtime/workspace/tabs/tabs-store.ts";
import { packTabs } from "#shared/runtime/workspace/windows/tab-luggage.ts";
import type { DraggedTab, TabsBridge } from "#shared/types/tab-drag.ts";
import type { RowDrag } from "../../../components/row-drag/row-drag.ts";
import { runtime } from "../../../runtime.ts";
import type { DraggedItems } from "./dragged-items.ts";

/** "over" when the shell has seen the end first. */
type Ending = { kind: "drop"; screenX: number; screenY: number } | { kind: "cancel" | "over" };

const longestOpenMs = 10_000;

/** Who moves a tab along the bar leaves it a little above or below. */
const slackPx = 40;

/** By then the tab that shows next has the focus. */
const focusMs = 50;

/**
 * Hands tabs that are dragged out of their strip over to the shell, which shows them at the pointer and settles where
 * they end up. This page goes on hearing of the pointer, since the strip has captured it.
 */
export class TearOff {
  /** The first of the tabs that are outside. */
  @observableRef accessor lead: OpenTab | null = null;

  constructor(
    private readonly bridge: TabsBridge,
    private readonly store: TabsStore,
  ) {}

  /** Begins it as soon as the pointer is outside the bar, and answers whether it has. */
  takeOver(drag: RowDrag<DraggedItems>, items: DraggedItems, event: PointerEvent): boolean {
    const bar = (event.target as Element).closest("[data-region=tabs]")?.getBoundingClientRect();
    if ("pin" in items || !bar || isInside(bar, event)) return false;
    void this.run(items.tabs, drag);
    return true;
  }

  private async run(tabs: readonly OpenTab[], drag: RowDrag<DraggedItems>) {
    const pointer = new PointerFollower(this.bridge);
    const hasLeft = await this.leave(tabs, drag.floating.current).catch((error) => {
      console.error("[tab-drag] the tabs stay in their window:", error);
      runtime.toast.error(failureText(error));
      return false;
    });
    drag.abort();
    if (!hasLeft) return pointer.giveUp();
    runInAction(() => {
      this.lead = tabs[0] ?? null;
    });
    // What shows in their place takes the focus, but no letter that is for them. A window that is hidden by now draws no frame.
    await new Promise((resolve) => setTimeout(resolve, focusMs));
    const ending = await pointer.ending;
    if (ending.kind === "cancel") await this.bridge.cancelDrag();
    if (ending.kind === "drop") {
      const { borrowedKeyboard } = runtime.shortcut;
      // From here on it is the tabs that take it, if they are dropped in this window again.
      if (borrowedKeyboard.isUndecided) borrowedKeyboard.awaitLeave(longestOpenMs);
      await this.bridge.endDrag(ending);
    }
    runInAction(() => {
      this.lead = null;
    });
  }

  /** The copies of the chips stand still meanwhile, and the shell takes their pictures. */
  private async leave(tabs: readonly OpenTab[], copies: HTMLElement | null): Promise<boolean> {
    const { bridge } = this;
    const packed = await packTabs(runtime, tabs);
    if ("reasonToStay" in packed) {
      runtime.toast.info(packed.reasonToStay);
      return false;
    }
    const rects = [...(copies?.children ?? [])].map((copy) => copy.getBoundingClientRect());
    const dragged = tabs.map((tab, position) => this.describe(tab, rects[position]));
    const [{ width, height } = { width: 160, height: 28 }] = rects;
    await untilShown();
    const started = await bridge.startDrag({
      tabs: dragged,
      sourceSpaceId: runtime.space.currentSpaceId ?? "",
      compactWidth: Math.round(width),
      compactHeight: Math.round(height),
    });
    return started.ok && (await bridge.detachDrag({ luggage: packed.luggage })).ok;
  }

  private describe(tab: OpenTab, rect: DOMRect | undefined): DraggedTab {
    return {
      tovaneTabId: tab.id,
      tabType: tab.type,
      tabConfig: tab.config,
      browserTabId: tab.type === "browser" ? tab.browserTabId : undefined,
      sourceTabIndex: this.store.tabs.indexOf(tab),
      previewTitle: tab.displayTitle,
      slotRect: rect && { x: rect.x, y: rect.y, width: rect.width, height: rect.height },
    };
  }
}

/** Tells the shell where the pointer goes, until it is released or the user thinks better of it. */
class PointerFollower {
  readonly ending: Promise<Ending>;
  private readonly disposers = new Disposers();
  private returnKeyboard: Disposer = () => {};

  constructor(bridge: TabsBridge) {
    const listening = new AbortController();
    const options = { signal: listening.signal, capture: true };
    this.ending = new Promise((resolve) => {
      const end = (ending: Ending) => {
        this.close();
        resolve(ending);
      };
      const follow = ({ screenX, screenY }: PointerEvent) => bridge.moveDrag({ screenX, screenY });
      const drop = ({ screenX, screenY }: PointerEvent) => {
        if (document.hasFocus()) this.holdKeyboard();
        end({ kind: "drop", screenX, screenY });
      };
      const cancel = (event: KeyboardEvent) => {
        if (event.key !== "Escape") return;
        event.preventDefault();
        event.stopImmediatePropagation();
        end({ kind: "cancel" });
      };
      window.addEventListener("pointermove", follow, options);
      window.addEventListener("pointerup", drop, options);
      window.addEventListener("keydown", cancel, options);
      const stopHearing = bridge.onTearOffEnded(() => end({ kind: "over" }));
      this.disposers.add(stopHearing, () => listening.abort());
    });
  }

  /** The tabs stay. */
  giveUp() {
    this.close();
    this.returnKeyboard();
  }

  /** What is typed from now on is for the tabs, which may not have left yet. A new window takes its time too. */
  private holdKeyboard() {
    const { borrowedKeyboard } = runtime.shortcut;
    const end = borrowedKeyboard.expect(longestOpenMs);
    this.returnKeyboard = () => {
      borrowedKeyboard.relay?.drop();
      end();
    };
  }

  private close() {
    this.disposers.dispose();
  }
}

/** The display shows what was drawn before that, which is where the shell takes pictures from. */
async function untilShown() {
  for (let frame = 0; frame < 3; frame++) await new Promise(requestAnimationFrame);
}

/** Sideways the bar ends with the window: who wants the first place often pulls a tab too far. */
function isInside({ top, bottom }: DOMRect, { clientX, clientY }: PointerEvent) {
  const isInHeight = clientY >= top - slackPx && clientY <= bottom + slackPx;
  return clientX >= 0 && clientX <= innerWidth && isInHeight;
}
