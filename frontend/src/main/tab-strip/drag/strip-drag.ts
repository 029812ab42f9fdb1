import { action, observableRef, runInAction } from "mobx";
import type { PointerEvent as ChipPointerEvent } from "react";
import { flushSync } from "react-dom";
import { Timer } from "#shared/runtime/ground/stores/timer.ts";
import type { OpenTab } from "#shared/runtime/workspace/tabs/open-tab.ts";
import type { PinnedItem } from "#shared/runtime/workspace/tabs/pins/pinned-item.ts";
import { prefersStillness } from "../../../components/tokens/motion.ts";
import { slotGap, stripEasing, stripMotionMs } from "../strip-metrics.ts";
import { SortedRow } from "./sorted-row.ts";

const activationDistance = 8;

type DraggedItems = { pin: PinnedItem } | { tabs: readonly OpenTab[] };

interface Lifted {
  items: DraggedItems;
  /** Of the chip that was pressed. */
  top: number;
  width: number;
}

interface Press {
  chip: HTMLElement;
  items: DraggedItems;
  x: number;
  y: number;
  pointerId: number;
  onDrop(targetId: string): void;
  listening: AbortController;
}

interface Drag {
  row: SortedRow;
  /** The first of the lifted chips. */
  leadId: string;
  /** From the pointer to the left edge of the floating copies, and to the middle of the pressed one. */
  toLeft: number;
  toCenter: number;
}

/** Reorders pins or tabs: copies of the lifted chips follow the pointer along the bar, and the rest make room. */
export class StripDrag {
  @observableRef accessor lifted: Lifted | null = null;
  /** Holds the floating copies. */
  readonly floating: { current: HTMLDivElement | null } = { current: null };

  private pressed: Press | null = null;
  private drag: Drag | null = null;
  private pointerX = 0;
  private frame = 0;
  private readonly landing = new Timer();

  press(event: ChipPointerEvent<HTMLElement>, items: DraggedItems, onDrop: Press["onDrop"]) {
    // A finger scrolls the strip.
    if (event.button !== 0 || event.pointerType === "touch") return;
    if ((event.target as Element).closest("button")) return;
    this.abort();
    const listening = new AbortController();
    const { currentTarget: chip, clientX: x, clientY: y, pointerId } = event;
    this.pressed = { chip, items, x, y, pointerId, onDrop, listening };
    const options = { signal: listening.signal, capture: true };
    window.addEventListener("pointermove", (move) => this.onMove(move), options);
    window.addEventListener("pointerup", () => this.drop(), options);
    window.addEventListener("pointercancel", () => this.cancel(), options);
    window.addEventListener("keydown", (key) => this.onKeyDown(key), options);
    window.addEventListener("blur", () => this.cancel(), { signal: listening.signal });
  }

  /** Ends it at once, wherever it stands. */
  @action abort() {
    this.letGo();
    this.landing.stop();
    this.drag?.row.close();
    this.drag = null;
    this.lifted = null;
  }

  private onMove(event: PointerEvent) {
    const { buttons, clientX, clientY } = event;
    const { pressed } = this;
    // One that was quick enough to be over a native view at once has been let go there.
    if (buttons === 0) return this.cancel();
    this.pointerX = clientX;
    // What else follows the pointer, as a teammate's eyes do, would have the page laid out at each move.
    if (this.drag) return event.stopPropagation();
    if (!pressed) return;
    if (Math.hypot(clientX - pressed.x, clientY - pressed.y) >= activationDistance)
      this.lift(pressed);
  }

  private onKeyDown(event: KeyboardEvent) {
    if (event.key !== "Escape" || !this.drag) return;
    event.preventDefault();
    event.stopImmediatePropagation();
    this.cancel();
  }

  private lift({ chip, items, x, pointerId }: Press) {
    const rowElement = chip.closest<HTMLElement>("[data-sort-list]");
    const ids = "pin" in items ? [items.pin.id] : items.tabs.map(({ id }) => id);
    const [leadId] = ids;
    if (!rowElement || !leadId) return this.abort();
    // Else a native view below the strip would take the moves and the release.
    rowElement.setPointerCapture(pointerId);
    const { left, top, width } = chip.getBoundingClientRect();
    const before = ids.indexOf(chip.closest<HTMLElement>("[data-sort-id]")?.dataset.sortId ?? "");
    this.drag = {
      row: new SortedRow(rowElement, new Set(ids)),
      leadId,
      toLeft: left - before * (width + slotGap) - x,
      toCenter: left + width / 2 - x,
    };
    flushSync(
      action(() => {
        this.lifted = { items, top, width };
      }),
    );
    this.follow(this.drag, performance.now());
  }

  private follow(drag: Drag, lastTime: number) {
    const now = performance.now();
    drag.row.scrollTowards(this.pointerX, now - lastTime);
    drag.row.aim(this.pointerX, this.pointerX + drag.toCenter);
    this.moveCopies(this.pointerX + drag.toLeft);
    this.frame = requestAnimationFrame(() => this.follow(drag, now));
  }

  private drop() {
    const { drag, pressed } = this;
    if (!drag || !pressed) return this.letGo();
    // The last move may be younger than the last frame.
    drag.row.aim(this.pointerX, this.pointerX + drag.toCenter);
    const targetId = drag.row.dropTargetId;
    if (targetId) {
      flushSync(() => runInAction(() => pressed.onDrop(targetId)));
      drag.row.settle();
    }
    this.land(drag);
  }

  private cancel() {
    if (!this.drag) return this.letGo();
    this.drag.row.giveUp();
    this.land(this.drag);
  }

  private land({ row, leadId }: Drag) {
    this.letGo();
    if (prefersStillness()) return this.abort();
    this.floating.current?.style.setProperty(
      "transition",
      `transform ${stripMotionMs}ms ${stripEasing}`,
    );
    this.floating.current?.toggleAttribute("data-landing", true);
    this.moveCopies(row.leftOf(leadId));
    this.landing.start(stripMotionMs, () => this.abort());
  }

  private moveCopies(left: number) {
    this.floating.current?.style.setProperty("transform", `translateX(${left}px)`);
  }

  private letGo() {
    cancelAnimationFrame(this.frame);
    this.pressed?.listening.abort();
    this.pressed = null;
  }
}
