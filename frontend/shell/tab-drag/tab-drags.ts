import type { Point } from "#platform/desktop/contract.ts";
import { toError } from "#shared/to-error.ts";
import type { TabDragStart, TabLuggage } from "#shared/types/tab-drag.ts";
import { isOtherUser } from "../browser/move-tab-to-window.ts";
import type { Shell } from "../shell.ts";
import type { ShellWindow } from "../windows/shell-window.ts";
import { newWindowAt } from "./drop-target.ts";
import { idOfPage } from "./initial-tabs.ts";
import { TabDrag } from "./tab-drag.ts";

type Refusal = { ok: false; error: string };
type Done = { ok: true };
type Dropped = { ok: true; merged: boolean; targetWindowId?: string };

const refuse = (error: string): Refusal => ({ ok: false, error });

/** Tabs on their way from one window to another, or into one of their own. There is one drag at a time. */
export class TabDrags {
  private active: TabDrag | null = null;

  constructor(private readonly shell: Shell) {}

  /** The strip stands still until it has the answer. */
  async startDrag(source: ShellWindow, start: TabDragStart): Promise<Done | Refusal> {
    this.forceCleanup();
    if (start.tabs.length === 0) return refuse("no tabs");
    const release = () => this.endDrag();
    try {
      this.active = new TabDrag(this.shell, source, start, release);
      await this.active.photographed;
      return { ok: true };
    } catch (error) {
      return refuse(toError(error).message);
    }
  }

  detachDrag(luggage: Record<string, TabLuggage> = {}): Done | Refusal {
    const drag = this.active;
    if (!drag || drag.isEnding) return refuse("no active drag");
    if (!drag.isDetached) drag.detach(luggage);
    for (const tabId of drag.browserTabIds) void this.shell.browser.keepSession(tabId);
    return { ok: true };
  }

  /** Where the page in which the drag has begun sees the pointer. */
  moveDrag(point: Point) {
    this.active?.pointer.note(point);
  }

  setDragTarget(caller: ShellWindow, paneId: string | undefined): Done | Refusal {
    const { active } = this;
    if (!active?.target) return refuse("no active hovered drag");
    if (active.target !== caller) return refuse("target window mismatch");
    if (paneId) active.targetPaneId = paneId;
    return { ok: true };
  }

  /** The display and the page both see the release, and the first one counts. */
  endDrag(point?: Point): Dropped | Refusal {
    const drag = this.active;
    if (!drag || drag.isEnding) return refuse("no active drag");
    drag.stop();
    if (point) drag.pointer.note(point);
    try {
      return this.drop(drag);
    } catch (error) {
      this.forceCleanup();
      return refuse(toError(error).message);
    }
  }

  /** The tabs return to their places. */
  cancelDrag() {
    const drag = this.active;
    if (!drag || drag.isEnding) return;
    this.giveBack(drag);
  }

  /** At once, for when a drag can't go on. */
  forceCleanup() {
    const drag = this.active;
    if (!drag) return;
    drag.stop();
    if (drag.isDetached) this.returnToSource(drag);
    this.finish(drag);
  }

  /** The page is gone that would bring the drag to its end. The next one gets the tabs. */
  noteReload(shellWindow: ShellWindow) {
    this.shell.initialTabs.noteReload(shellWindow);
    if (this.active?.source === shellWindow) this.forceCleanup();
  }

  /** Tabs in the user's hand do not go with their window. */
  noteClose(shellWindow: ShellWindow) {
    const { active } = this;
    if (active?.source === shellWindow) this.endDrag();
    this.passOn(shellWindow);
  }

  /** What is on its way goes to windows whose pages still have the time to store it. */
  noteQuit() {
    this.cancelDrag();
    const { initialTabs, registry } = this.shell;
    const [ready = [], opening = []] = [true, false].map((isReady) =>
      registry.listByLastUse().filter((each) => initialTabs.isHeardBy(each) === isReady),
    );
    for (const shellWindow of opening) this.passOn(shellWindow, ready);
  }

  /** A window may close before its page has loaded and taken its tabs. Another one of their space gets them. */
  private passOn(closing: ShellWindow, heirs = this.shell.registry.listByLastUse()) {
    const { initialTabs } = this.shell;
    const { currentSpaceId, id } = closing;
    const heir = heirs.find(
      (each) => each.currentSpaceId === currentSpaceId && !isOtherUser(this.shell, closing, each),
    );
    if (!heir) return;
    for (const payload of initialTabs.takeBack(id)) {
      this.movePages(
        payload.tabs.flatMap(({ config }) => idOfPage(config) ?? []),
        heir,
        false,
      );
      // Nobody has dropped them there, and whoever writes in that window goes on.
      initialTabs.handOver(heir, { ...payload, targetPaneId: null });
    }
  }

  private drop(drag: TabDrag): Dropped {
    if (!drag.isDetached) {
      this.finish(drag);
      return { ok: true, merged: false };
    }
    // A fast hand is further by now than it was when the pointer was asked for.
    const target = drag.findTarget();
    if (!target) {
      const { id } = this.promoteDrag(drag);
      return { ok: true, merged: false, targetWindowId: id };
    }
    if (!this.canMoveTo(target, drag)) {
      this.giveBack(drag);
      return { ok: true, merged: false };
    }
    this.mergeDrag(drag, target);
    return { ok: true, merged: true, targetWindowId: target.id };
  }

  /** What belongs to a space is nowhere to be seen in another. */
  private canMoveTo(target: ShellWindow, { source, start }: TabDrag): boolean {
    const isElsewhere =
      isOtherUser(this.shell, source, target) || target.currentSpaceId !== start.sourceSpaceId;
    return !isElsewhere || start.tabs.every(({ tabType }) => tabType === "browser");
  }

  private mergeDrag(drag: TabDrag, target: ShellWindow) {
    const crossUser = isOtherUser(this.shell, drag.source, target);
    const payload = { ...drag.payload(), targetPaneId: drag.targetPaneId, crossUser };
    this.movePages(drag.browserTabIds, target, crossUser);
    this.shell.initialTabs.handOver(target, payload);
    // The gap stays until the tabs are in it.
    drag.leaveTarget();
    this.finish(drag);
    // Whoever has dragged them there goes on in them, and not in the page that had the keyboard there.
    drag.source.typedKeys.leadTo(target.typedKeys);
    target.focusReconciler.workIn("tovaneApp");
    target.window.focus();
  }

  private promoteDrag(drag: TabDrag): ShellWindow {
    const { registry, initialTabs } = this.shell;
    const { source, start, pointer } = drag;
    const target = registry.create({
      tovaneEnv: source.tovaneEnv,
      userId: this.shell.getAccountsRegistry().getUserForWindow(source.id),
      currentSpaceId: start.sourceSpaceId,
      bounds: newWindowAt(this.shell.host.screen, pointer.point),
    });
    try {
      this.movePages(drag.browserTabIds, target, false);
    } catch (error) {
      registry.destroy(target.id);
      throw error;
    }
    initialTabs.handOver(target, { ...drag.payload(), targetPaneId: "work", crossUser: false });
    source.typedKeys.leadTo(target.typedKeys);
    this.finish(drag);
    return target;
  }

  private movePages(tabIds: readonly string[], target: ShellWindow, crossUser: boolean) {
    const { browser } = this.shell;
    const open = tabIds.filter((tabId) => browser.getTabStatus(tabId));
    const { currentSpaceId } = target;
    if (open.length > 0 && !currentSpaceId) throw new Error("Target drag placement has no spaceId");
    for (const tabId of open) {
      if (crossUser) browser.endTab(tabId);
      else browser.moveEngineTab(tabId, target, currentSpaceId ?? "");
    }
  }

  private giveBack(drag: TabDrag) {
    drag.stop();
    drag.leaveTarget();
    if (drag.isDetached) this.returnToSource(drag);
    this.finish(drag, true);
  }

  private returnToSource(drag: TabDrag) {
    const { source, start } = drag;
    const restoreInsertIndices = start.tabs.map(({ sourceTabIndex = -1 }, index) =>
      sourceTabIndex < 0 ? index : sourceTabIndex,
    );
    const payload = { ...drag.payload(), targetPaneId: null, restoreInsertIndices };
    this.shell.initialTabs.handOver(source, { ...payload, crossUser: false });
  }

  private finish(drag: TabDrag, isGivenUp = false) {
    this.active = null;
    const { source, preview } = drag;
    if (drag.isDetached && !source.window.isDestroyed())
      source.window.page.send("tab:tearOffEnded");
    if (drag.isDetached && isGivenUp) preview.animateBackAndClose();
    else preview.close();
  }
}
