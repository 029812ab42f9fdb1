import { action, observableRef, runInAction } from "mobx";
import type { PointerEvent as PressEvent } from "react";
import { flushSync } from "react-dom";
import { Timer } from "#shared/runtime/ground/stores/timer.ts";
import { prefersStillness, slideEasing, slideMs } from "../tokens/motion.ts";
import { SortedRow } from "./sorted-row.ts";

interface RowDragOptions<Items> {
  idsOf(items: Items): readonly string[];
  /** Between the copies of several. */
  gap: number;
  /** So far the pointer goes before anything is lifted. */
  activationDistance: number;
  /** Asked at each move. With "true", what is lifted stays in view until `abort`, and another follows the pointer. */
  takeOver?(items: Items, event: PointerEvent): boolean;
}

interface Lifted<Items> {
  items: Items;
  /** Of the item that was pressed. */
  top: number;
  width: number;
}

interface Press<Items> {
  element: HTMLElement;
  items: Items;
  x: number;
  y: number;
  pointerId: number;
  onDrop(targetId: string): void;
  listening: AbortController;
}

interface Drag {
  row: SortedRow;
  /** The first of the lifted items. */
  leadId: string;
  /** From the pointer to the left edge of the floating copies, and to the middle of the pressed one. */
  toLeft: number;
  toCenter: number;
}

/**
 * Reorders what stands in a row that is marked with `data-sort-list`, and each item with `data-sort-id`. Copies of what
 * is lifted follow the pointer along the row, and the rest make room.
 */
export class RowDrag<Items> {
  @observableRef accessor lifted: Lifted<Items> | null = null;
  /** Holds the floating copies. */
  readonly floating: { current: HTMLDivElement | null } = { current: null };

  private pressed: Press<Items> | null = null;
  private drag: Drag | null = null;
  private pointerX = 0;
  private frame = 0;
  private readonly landing = new Timer();

  constructor(private readonly options: RowDragOptions<Items>) {}

  get gap(): number {
    return this.options.gap;
  }

  press(event: PressEvent<HTMLElement>, items: Items, onDrop: Press<Items>["onDrop"]) {
    // A finger scrolls the row.
    if (event.button !== 0 || event.pointerType === "touch") return;
    const button = (event.target as Element).closest("button");
    if (button && button !== event.currentTarget) return;
    this.abort();
    const listening = new AbortController();
    const { currentTarget: element, clientX: x, clientY: y, pointerId } = event;
    this.pressed = { element, items, x, y, pointerId, onDrop, listening };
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
    // A drag that was quick enough to be over a native view at once has been let go there.
    if (buttons === 0) return this.cancel();
    this.pointerX = clientX;
    // What else follows the pointer, as a teammate's eyes do, would have the page laid out at each move.
    if (this.drag) event.stopPropagation();
    if (!pressed) return;
    if (this.drag) return void (this.options.takeOver?.(pressed.items, event) && this.letGo());
    const distance = Math.hypot(clientX - pressed.x, clientY - pressed.y);
    if (distance >= this.options.activationDistance) this.lift(pressed);
  }

  private onKeyDown(event: KeyboardEvent) {
    if (event.key !== "Escape" || !this.drag) return;
    event.preventDefault();
    event.stopImmediatePropagation();
    this.cancel();
  }

  private lift({ element, items, x, pointerId }: Press<Items>) {
    const rowElement = element.closest<HTMLElement>("[data-sort-list]");
    const ids = this.options.idsOf(items);
    const [leadId] = ids;
    if (!rowElement || !leadId) return this.abort();
    // Else a native view below the row would take the moves and the release.
    rowElement.setPointerCapture(pointerId);
    const { left, top, width } = element.getBoundingClientRect();
    const before = ids.indexOf(
      element.closest<HTMLElement>("[data-sort-id]")?.dataset.sortId ?? "",
    );
    this.drag = {
      row: new SortedRow(rowElement, new Set(ids)),
      leadId,
      toLeft: left - before * (width + this.gap) - x,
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
    this.floating.current?.style.setProperty("transition", `transform ${slideMs}ms ${slideEasing}`);
    this.floating.current?.toggleAttribute("data-landing", true);
    this.moveCopies(row.leftOf(leadId));
    this.landing.start(slideMs, () => this.abort());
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
