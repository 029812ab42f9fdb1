import { action, observableRef, runInAction } from "mobx";
import { flushSync } from "react-dom";
import { Disposers } from "#shared/runtime/ground/stores/disposers.ts";
import { Timer } from "#shared/runtime/ground/stores/timer.ts";
import type { TabsStore } from "#shared/runtime/workspace/tabs/tabs-store.ts";
import type { TabDragHover, TabsBridge } from "#shared/types/tab-drag.ts";
import { slideMs } from "../../../components/tokens/motion.ts";

interface Ghost {
  title: string;
  favicon: string | null;
  /** The middle of the strip. */
  y: number;
}

/**
 * Makes room in the strip for tabs that are dragged over it, from this window or another. The shell tells of each move of
 * the pointer: only the first draws a view, and all others change styles.
 */
export class DropGap {
  /** The first of the tabs. */
  @observableRef accessor ghost: Ghost | null = null;
  /** Holds the chip that stands for it. */
  readonly floating: { current: HTMLDivElement | null } = { current: null };
  private gap: HTMLElement | null = null;
  private readonly settling = new Timer();

  constructor(
    private readonly store: TabsStore,
    private readonly findArea: () => HTMLElement | null,
  ) {}

  /** Answers what ends it. */
  start(bridge: TabsBridge): () => void {
    const disposers = new Disposers();
    disposers.add(
      bridge.onDragHover((hover) => {
        const { paneId } = this.store;
        if (hover.paneId !== paneId) void bridge.setDragTarget({ paneId });
        this.follow(hover);
      }),
      bridge.onDragLeave(() => this.leave()),
      () => this.close(),
    );
    return () => disposers.dispose();
  }

  /** The tabs have come, and stand where there was room. */
  close() {
    this.leave();
    this.settling.stop();
    this.findArea()?.removeAttribute("data-making-room");
  }

  private follow({ relX: x, relY: y, ...tab }: TabDragHover) {
    const area = this.findArea();
    const bar = area?.closest("[data-region=tabs]")?.getBoundingClientRect();
    if (!area || !bar) return;
    const isOver = x >= bar.left && x <= bar.right && y >= bar.top && y <= bar.bottom;
    if (!isOver) return this.leave();
    if (!this.ghost) this.showGhost(tab, bar);
    const { left, right } = area.getBoundingClientRect();
    const next = this.slotAfter(area, x - left + area.scrollLeft);
    this.settling.stop();
    area.toggleAttribute("data-making-room", true);
    this.mark(next ?? (area.lastElementChild as HTMLElement | null));
    const { current: chip } = this.floating;
    const width = chip?.offsetWidth ?? 0;
    const chipLeft = Math.max(left, Math.min(x - width / 2, right - width));
    chip?.style.setProperty("transform", `translateX(${chipLeft}px)`);
  }

  private showGhost({ tabTitle, tabFavicon }: Partial<TabDragHover>, bar: DOMRect) {
    const y = bar.top + bar.height / 2;
    flushSync(
      action(() => {
        this.ghost = { title: tabTitle ?? "", favicon: tabFavicon ?? null, y };
      }),
    );
  }

  private leave() {
    if (!this.ghost) return;
    this.mark(null);
    runInAction(() => {
      this.ghost = null;
    });
    this.settling.restart(slideMs, () => this.close());
  }

  private slotAfter(area: HTMLElement, x: number): HTMLElement | undefined {
    const slots = [...area.querySelectorAll<HTMLElement>("[data-sort-id]")];
    // Where they stand without the gap.
    return slots.find(({ offsetLeft, offsetWidth }) => offsetLeft + offsetWidth / 2 >= x);
  }

  private mark(next: HTMLElement | null) {
    if (next === this.gap) return;
    this.gap?.removeAttribute("data-gap");
    this.gap = next;
    next?.toggleAttribute("data-gap", true);
    runInAction(() => {
      this.store.pendingExternalInsertBeforeTabId = next?.dataset.sortId ?? null;
    });
  }
}
