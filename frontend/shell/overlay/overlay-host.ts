import type { Point, WebContents } from "#platform/desktop/contract.ts";
import {
  type PanelCloseReason,
  type PanelLayout,
  type PanelPatch,
  type PanelSpec,
  takesKeyboard,
} from "#shared/types/overlay.ts";
import type { Shell } from "../shell.ts";
import { isShown } from "../views/prime-pointer.ts";
import type { ShellWindow } from "../windows/shell-window.ts";
import { OverlayPage } from "./overlay-page.ts";
import { OverlayPlace } from "./overlay-place.ts";
import type { PanelKeyboard } from "./panel-keyboard.ts";
import { isInteractive, TrackedPanels } from "./tracked-panels.ts";

/** From the moment when the page has been told of a panel. */
const longestOpenMs = 250;

/** The dialog that a menu's entry opens comes a little later, and finds view and keyboard as they were. */
const selectGraceMs = 200;

/**
 * Shows the panels of one window in a view above all others. It knows which are open, gives the view the room and
 * the keyboard that they need, and opens them again in a page that has begun anew.
 */
export class OverlayHost {
  private readonly panels = new TrackedPanels();
  private readonly page: OverlayPage;
  private readonly place: OverlayPlace;
  /** Panels that the page has not mounted yet: each is told whether it will. */
  private readonly openings = new Map<string, (isOpened: boolean) => void>();
  private cancelGrace: (() => void) | null = null;

  constructor(
    private readonly shell: Shell,
    private readonly shellWindow: ShellWindow,
    private readonly keyboard: PanelKeyboard,
  ) {
    this.page = new OverlayPage(shell, shellWindow, {
      onReady: () => this.replayOpenPanels(),
      onLost: () => this.loseAll(),
    });
    this.place = new OverlayPlace(shell, shellWindow, this.page.view, (bounds) =>
      this.page.sendNow("overlay:hostBounds", bounds),
    );
    keyboard.followPanels(this.page.view.page);
    const { window } = shellWindow;
    window.on("resize", () => this.sync());
    window.on("blur", () => this.endGrace());
    window.page.on("mouse-down", () => this.keepKeyboard());
  }

  close() {
    this.endGrace();
    this.place.close();
    this.page.close();
  }

  /** Resolves once the panel shows, or will not. */
  async openPanel(spec: PanelSpec) {
    if (!spec?.id) return;
    if (takesKeyboard(spec)) this.stopGrace();
    else this.endGrace();
    if (spec.kind !== "tooltip" && spec.kind !== "widget") return this.openOnceMounted(spec);
    // The page would place a tooltip by the corner of a view that now fills the window.
    if (spec.kind === "tooltip" && (!spec.anchor || this.panels.hasInteractive)) return;
    this.panels.add(spec);
    this.sync();
    await this.page.send("overlay:openPanel", spec);
  }

  async updatePanel(patch: PanelPatch) {
    this.panels.update(patch);
    this.sync();
    await this.page.send("overlay:updatePanel", patch);
    // The messenger asks for it once it can take it.
    if (patch.kind === "widget" && patch.focusOnOpen) this.keyboard.lend();
  }

  async closePanel(panelId: string, reason: PanelCloseReason = "request") {
    this.noteClosed(panelId, reason);
    await this.page.send("overlay:closePanel", { panelId, reason });
  }

  async closeAll(reason: PanelCloseReason = "request") {
    this.forgetAll();
    await this.page.send("overlay:closeAll", { reason });
  }

  noteOpened(panelId: string) {
    this.openings.get(panelId)?.(true);
  }

  /** The page has closed it, whoever wanted that. */
  noteClosed(panelId: string, reason: PanelCloseReason = "request") {
    const spec = this.panels.remove(panelId);
    this.noteOpened(panelId);
    if (!spec) {
      if (!this.cancelGrace) this.endPress();
      return this.sync();
    }
    const wasLast = isInteractive(spec) && !this.panels.hasInteractive;
    if (reason === "select" && wasLast && !this.place.isCollapsed) {
      this.cancelGrace = this.shell.clock.after(selectGraceMs, () => this.endGrace());
      return;
    }
    if (takesKeyboard(spec)) this.giveKeyboardBack();
    else this.endPress();
    this.sync();
  }

  noteLayout(panelId: string, layout: PanelLayout) {
    this.panels.measure(panelId, layout);
    this.sync();
  }

  /** A press on a toast takes the keyboard, which is of no use there. */
  noteYield() {
    this.endGrace();
    this.giveKeyboardBack();
  }

  /** Panels that had closed by then lay above what was meant. The user goes on there. */
  noteLatePress({ x, y }: Point) {
    const { window } = this.shellWindow;
    const below = window.content.children.findLast((view) => {
      const { x: left, y: top, width, height } = view.getBounds();
      const isInside = x >= left && y >= top && x < left + width && y < top + height;
      return isInside && isShown(view) && view !== this.page.view;
    });
    this.endGrace();
    this.giveKeyboardBack((below ?? window).page);
  }

  noteReady() {
    this.page.noteReady();
  }

  noteFullScreen(isOn: boolean) {
    this.page.sendNow("window:fullscreen", isOn);
  }

  get openPanels(): number {
    return this.panels.specs.length;
  }

  ensureTopmost() {
    if (!this.panels.isEmpty) this.place.bringToFront();
  }

  ownsWebContents(id: number): boolean {
    const { page } = this.page.view;
    return page.id === id && !page.isDestroyed();
  }

  /**
   * The view grows only once the page has mounted the panel: an empty one would take every click, and a tooltip that
   * goes with it would flash in the corner.
   */
  private async openOnceMounted(spec: PanelSpec) {
    const tooltips = this.panels.specs.filter(({ kind }) => kind === "tooltip");
    this.panels.add(spec);
    const isMounted = await this.isMounted(spec);
    if (!this.panels.specOf(spec.id)) return;
    if (!isMounted) {
      console.warn("[overlay-host] openPanel ack timed out", spec.id, spec.kind);
      if (spec.kind !== "popover") return this.rollBack(spec.id);
    }
    for (const { id } of tooltips) this.panels.remove(id);
    this.sync();
    if (takesKeyboard(spec)) this.keyboard.lend();
    this.place.primePointer(() => this.panels.hasInteractive);
  }

  private async isMounted(spec: PanelSpec): Promise<boolean> {
    const { id } = spec;
    // Who opens it once more waits for the same.
    this.noteOpened(id);
    const mounted = new Promise<boolean>((resolve) => {
      const finish = (isOpened: boolean) => {
        if (this.openings.get(id) === finish) this.openings.delete(id);
        resolve(isOpened);
      };
      this.openings.set(id, finish);
    });
    const finish = this.openings.get(id);
    await this.page.send("overlay:openPanel", spec);
    // A page that is busy has not been told yet, and may still be at it when the time is over.
    await this.page.isIdle();
    this.shell.clock.after(longestOpenMs, async () => {
      await this.page.isIdle();
      finish?.(false);
    });
    return mounted;
  }

  private rollBack(panelId: string) {
    this.panels.remove(panelId);
    this.page.sendNow("overlay:closePanel", { panelId, reason: "dismiss" });
    this.page.reload();
  }

  private replayOpenPanels() {
    this.page.sendNow("overlay:hostBounds", this.place.hostBounds);
    for (const spec of this.panels.specs) this.page.sendNow("overlay:openPanel", spec);
    this.sync();
  }

  /** The openers hear of it, since nobody else can tell them. */
  private loseAll() {
    const lost = this.panels.specs;
    this.forgetAll();
    const { window } = this.shellWindow;
    if (window.isDestroyed()) return;
    for (const { id: panelId } of lost) {
      window.page.send("overlay:event", { type: "panel:close", panelId, reason: "dismiss" });
    }
  }

  private forgetAll() {
    for (const finish of [...this.openings.values()]) finish(true);
    this.panels.clear();
    this.endGrace();
    this.giveKeyboardBack();
    this.sync();
  }

  private endGrace() {
    if (!this.cancelGrace) return;
    this.stopGrace();
    this.giveKeyboardBack();
    this.sync();
  }

  private stopGrace() {
    this.cancelGrace?.();
    this.cancelGrace = null;
  }

  /** A press takes the keyboard to the panels, also where none has a use for it. */
  private endPress() {
    if (!this.panels.specs.some(takesKeyboard)) this.giveKeyboardBack();
  }

  /** The press was on its way to the page below when the panel came. */
  private keepKeyboard() {
    if (this.isInUse) this.keyboard.lend();
  }

  private get isInUse(): boolean {
    return this.panels.specs.some((spec) => isInteractive(spec) && takesKeyboard(spec));
  }

  private giveKeyboardBack(pressed?: WebContents) {
    if (this.isInUse || this.shellWindow.window.isDestroyed()) return;
    pressed?.focus();
    this.keyboard.takeBack();
  }

  /** Whoever takes the keyboard from the panels does so before this: a view that goes with it would drop it. */
  private sync() {
    const { window } = this.shellWindow;
    if (window.isDestroyed() || this.cancelGrace) return;
    const place = this.panels.placeIn(window.getContentBounds());
    if (place) this.place.moveTo(place);
    else this.place.collapse();
  }
}
