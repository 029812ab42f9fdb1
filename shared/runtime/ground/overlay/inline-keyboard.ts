import { observable, runInAction } from "mobx";
import {
  isInteractivePanel,
  type OverlayEvent,
  type PanelSpec,
  takesText,
} from "../../../types/overlay.ts";
import { type FocusPlace, focusPlace, isFocusNowhere, returnFocusTo } from "../page/focus.ts";
import { typeIntoDialog } from "../page/type-into-dialog.ts";

/** Marks the layer in which a page draws its own panels. */
export const inlineLayerAttribute = "data-inline-overlay-host";

/**
 * Shares the keyboard between a page and the panels drawn in it, as a window would between two
 * views: it knows whose a key is, and gives the focus back to the page.
 */
export class InlineKeyboard {
  private readonly interactiveIds = observable.set<string>();
  /** By panels: what gives back the letters that were typed for one which could not be drawn. */
  private readonly giveBack = new Map<string, ReturnType<typeof typeIntoDialog>>();
  /** Has the focus in the page, or had it when a panel took it. */
  private pageFocus: FocusPlace = focusPlace();

  constructor() {
    document.addEventListener("focusin", ({ target }) => {
      if (!isInLayer(target)) this.pageFocus = focusPlace();
    });
    document.addEventListener("focusout", ({ target, relatedTarget }) => {
      if (target !== this.pageFocus.element) return;
      const left = focusPlace(this.pageFocus.element);
      this.pageFocus = left;
      if (relatedTarget !== null || this.hasInteractivePanel) return;
      // It went nowhere, or into the frame of a panel: only afterwards does the document say which.
      setTimeout(() => {
        const isWithPanel = isInLayer(document.activeElement);
        if (this.pageFocus === left && !isWithPanel) this.pageFocus = focusPlace(null);
      });
    });
  }

  /** While true, no key is for the page. */
  get hasInteractivePanel(): boolean {
    return this.interactiveIds.size > 0;
  }

  get isWithPanels(): boolean {
    return this.hasInteractivePanel || isInLayer(document.activeElement);
  }

  noteOpen(spec: PanelSpec) {
    const { interactiveIds } = this;
    if (!isInteractivePanel(spec) || interactiveIds.has(spec.id)) return;
    runInAction(() => interactiveIds.add(spec.id));
    if (!takesText(spec)) return;
    this.giveBack.set(
      spec.id,
      typeIntoDialog(() => interactiveIds.has(spec.id)),
    );
  }

  noteEvent(event: OverlayEvent) {
    if (event.type === "panel:yield-focus") this.takeFocusBack(this.pageFocus);
    if (event.type !== "panel:close") return;
    const isInteractive = runInAction(() => this.interactiveIds.delete(event.panelId));
    if (event.reason === "reload") return;
    const target = this.pageFocus;
    if (!isInteractive && !isInLayer(document.activeElement)) return;
    const returnLost = () => isFocusNowhere() && this.focusPage(target);
    // Before the next key. What was drawn of the panel is gone by then, and its focus with it.
    queueMicrotask(isInteractive ? () => this.takeFocusBack(target) : returnLost);
    const giveBack = this.giveBack.get(event.panelId);
    this.giveBack.delete(event.panelId);
    // One that its opener or an Escape has closed was not wanted any more.
    if (giveBack) queueMicrotask(() => giveBack(event.reason !== "dismiss" || undefined));
    // And later, when a press beside the panel has taken the focus away.
    setTimeout(returnLost, 0);
  }

  /** Whoever has taken the focus in the page meanwhile keeps it. */
  private takeFocusBack(target: FocusPlace) {
    if (isFocusNowhere() || isInLayer(document.activeElement)) this.focusPage(target);
  }

  private focusPage(target: FocusPlace) {
    if (!this.hasInteractivePanel) returnFocusTo(target);
  }
}

function isInLayer(target: EventTarget | null): boolean {
  return target instanceof Element && target.closest(`[${inlineLayerAttribute}]`) !== null;
}
