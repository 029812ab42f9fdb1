import { closestPlace, type Place, shiftsForDrop } from "./sort-places.ts";

/** So near to an end of the row the pointer scrolls it, and faster the further it goes. */
const scrollZone = 40;
const mostPixelsPerMs = 2.5;

/**
 * The pins or the tabs while some of them are dragged. They are measured once and make room through
 * their styles, so that no view is drawn again.
 */
export class SortedRow {
  private readonly chips = new Map<string, HTMLElement>();
  private readonly places: Place[] = [];
  private readonly bounds: DOMRect;
  /** Where the chips of the other row are, which take none of these. */
  private readonly foreign: { left: number; right: number }[] = [];
  private shifts = new Map<string, number>();
  private targetId: string | undefined;

  constructor(
    private readonly row: HTMLElement,
    private readonly liftedIds: ReadonlySet<string>,
  ) {
    this.bounds = row.getBoundingClientRect();
    const origin = this.bounds.left - row.scrollLeft;
    for (const chip of row.querySelectorAll<HTMLElement>("[data-sort-id]")) {
      const id = chip.dataset.sortId ?? "";
      const { left, width } = chip.getBoundingClientRect();
      this.chips.set(id, chip);
      this.places.push({ id, left: left - origin, width });
    }
    for (const other of row.parentElement?.children ?? []) {
      const last = other !== row && [...other.querySelectorAll("[data-sort-id]")].at(-1);
      if (!last) continue;
      const { left, right } = other.getBoundingClientRect();
      this.foreign.push({ left, right: Math.min(right, last.getBoundingClientRect().right) });
    }
    row.toggleAttribute("data-sorting", true);
    for (const id of liftedIds) this.chips.get(id)?.toggleAttribute("data-lifted", true);
  }

  /** What a drop would be on; undefined when it would change nothing. */
  get dropTargetId(): string | undefined {
    return this.shifts.size > 0 ? this.targetId : undefined;
  }

  scrollTowards(pointerX: number, elapsedMs: number) {
    const pastRight = pointerX - (this.bounds.right - scrollZone);
    const pastLeft = this.bounds.left + scrollZone - pointerX;
    const depth = Math.min(1, Math.max(pastRight, pastLeft) / (2 * scrollZone));
    if (depth <= 0) return;
    this.row.scrollLeft +=
      Math.sign(pastRight) * Math.ceil(depth ** 2 * mostPixelsPerMs * elapsedMs);
  }

  /** Makes room at the chip that is nearest to the middle of the dragged one. */
  aim(pointerX: number, centerX: number) {
    const { left, right } = this.bounds;
    const isOverForeign = this.foreign.some((row) => pointerX >= row.left && pointerX <= row.right);
    const x = Math.min(Math.max(centerX, left), right) - left + this.row.scrollLeft;
    const targetId = isOverForeign ? undefined : closestPlace(this.places, x)?.id;
    if (targetId === this.targetId) return;
    this.targetId = targetId;
    this.shift(shiftsForDrop(this.places, this.liftedIds, targetId));
  }

  /** Every chip goes back to its place. */
  giveUp() {
    this.shift(new Map());
  }

  /** The chips have changed places, and so stand where they were shifted to. */
  settle() {
    this.row.removeAttribute("data-sorting");
    this.giveUp();
  }

  /** Where a chip comes to rest in the window. */
  leftOf(id: string): number {
    return this.bounds.left - this.row.scrollLeft + (this.chips.get(id)?.offsetLeft ?? 0);
  }

  close() {
    this.settle();
    for (const id of this.liftedIds) this.chips.get(id)?.removeAttribute("data-lifted");
  }

  private shift(shifts: Map<string, number>) {
    for (const [id, { style }] of this.chips) {
      const shift = shifts.get(id);
      if (shift !== this.shifts.get(id)) style.transform = shift ? `translateX(${shift}px)` : "";
    }
    this.shifts = shifts;
  }
}
