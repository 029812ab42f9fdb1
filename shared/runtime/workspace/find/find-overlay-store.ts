/*
 * Puts the find bar of one target into an overlay panel and keeps the two in step. `show` opens
 * the panel and makes two links: a reaction that sends changed props to it, and a listener that
 * turns its events into calls on the target. Both links are held by `disposers` and end when the
 * panel is shown anew or hidden. A close that starts in the panel goes to the target's
 * `closeFind`, which for a searchable tab comes back here by `closeBar`.
 */
import { t } from "@lingui/core/macro";
import { action, compareStructural, observableRef, reaction } from "mobx";
import { type FindBarProps, findBarSize } from "../../../types/find.ts";
import { type PanelAction, PanelContentKey, type PanelRect } from "../../../types/overlay.ts";
import { getOverlayClient } from "../../ground/overlay/overlay-client.ts";
import { Disposers } from "../../ground/stores/disposers.ts";
import { EmptyModule } from "../../ground/stores/runtime-module.ts";
import type { FindBarStore } from "./find-bar-store.ts";

export interface FindTarget {
  readonly find: FindBarStore;
  closeFind(): void;
}

/**
 * The id is the same for every target, so a second bar takes over the panel of the first.
 */
const panel = { id: "find-bar", kind: "popover" } as const;
const insetPx = 12;
const gapPx = 6;
const hostMarginPx = 8;

/** Shows the find bar of one tab at a time, in the upper right corner of the tab's content. */
export class FindOverlayStore extends EmptyModule {
  @observableRef accessor activeTarget: FindTarget | null = null;
  private readonly disposers = new Disposers();
  /**
   * Goes into the props, so that each opening differs from the last even if all else is equal.
   */
  private openings = 0;

  /** A bar that is open already keeps its query. Without a place it stays out of view. */
  @action openBar(target: FindTarget, content?: PanelRect) {
    if (!target.find.open) target.find.openBar(content);
    if (content) this.show(target, content);
  }

  @action closeBar(target: FindTarget) {
    if (!target.find.open) return;
    target.find.closeBar();
    // A bar that is open but not shown must not take away the panel of another.
    if (this.activeTarget === target) this.hide();
  }

  @action show(target: FindTarget, content: PanelRect) {
    const client = getOverlayClient();
    if (!client) return;
    this.hideOther(target);
    // The old links must go before new ones are added, also when the same target is shown again;
    // otherwise each event would be handled twice.
    this.disposers.dispose();
    this.activeTarget = target;
    const opening = ++this.openings;
    void client.openPanel({
      ...panel,
      ...placeIn(content),
      label: t`Find`,
      contentKey: PanelContentKey.FindBar,
      contentProps: propsOf(target.find, opening),
      side: "bottom",
      align: "start",
      sideOffset: gapPx,
      matchAnchorWidth: true,
      // In its own page the field takes the focus by itself, and the page keeps its shortcuts.
      focusOnOpen: window.tovane?.overlay !== undefined,
      shellChrome: false,
      dismissOnInteractOutside: false,
      dismissOnFocusOutside: false,
    });
    // `propsOf` builds a new object on each run, so the props are compared by content; compared by
    // identity, equal props would be sent again.
    this.disposers.add(
      reaction(
        () => propsOf(target.find, opening),
        (contentProps) => void client.updatePanel({ ...panel, contentProps }),
        { equals: compareStructural },
      ),
      client.onEvent((event) => {
        if (!("panelId" in event) || event.panelId !== panel.id) return;
        if (event.type === "panel:close") target.closeFind();
        if (event.type === "panel:action") carryOut(event.action, target);
      }),
    );
  }

  @action hide() {
    if (!this.activeTarget) return;
    this.activeTarget = null;
    // The listener goes before the panel does, so that this closing does not come back as a
    // `closeFind`.
    this.disposers.dispose();
    void getOverlayClient()?.closePanel(panel.id);
  }

  reposition(content: PanelRect) {
    if (this.activeTarget) void getOverlayClient()?.updatePanel({ ...panel, ...placeIn(content) });
  }

  /** The panel itself stays: the news of its closing would close the next bar. */
  private hideOther(target: FindTarget) {
    const other = this.activeTarget;
    // Cleared before `closeFind`, since `closeBar` hides the panel of a target that is still
    // active.
    this.activeTarget = null;
    if (other !== target) other?.closeFind();
  }
}

function propsOf(find: FindBarStore, opening: number): FindBarProps {
  const { query, matchLabel, searching, canNavigate, extraActions } = find;
  return { opening, query, matchLabel, searching, canNavigate, extraActions };
}

function carryOut({ type, text, id }: PanelAction, target: FindTarget) {
  if (type === "setQuery") target.find.setQuery(String(text));
  else if (type === "next" || type === "prev") target.find[type]();
  else if (type === "extra") target.find.triggerAction(String(id));
  else if (type === "close") target.closeFind();
}

/**
 * Content at x 100 that is 800 wide puts a bar of 300 at x 588, which leaves 12 free on the right;
 * content only 200 wide narrows the bar to 176. The anchor is a line without height on the
 * content's top edge, and the bar hangs `gapPx` below it. The host bounds are the bar's box with 8
 * more on each side.
 */
function placeIn(content: PanelRect) {
  const { height } = findBarSize;
  const width = Math.min(findBarSize.width, content.width - 2 * insetPx);
  const x = content.x + content.width - insetPx - width;
  return {
    anchor: { x, y: content.y, width, height: 0 },
    hostBounds: {
      x: x - hostMarginPx,
      y: content.y + gapPx - hostMarginPx,
      width: width + 2 * hostMarginPx,
      height: height + 2 * hostMarginPx,
    },
  };
}
