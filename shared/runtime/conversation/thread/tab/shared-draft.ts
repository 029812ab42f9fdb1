import { type Disposer, Disposers } from "../../../ground/stores/disposers.ts";
import type { UnsentEntries } from "../../../ground/unsent/unsent-entries.ts";
import { jsonOf, originOf, type UnsentState } from "../../../ground/unsent/unsent-state.ts";
import type { UnsentStore } from "../../../ground/unsent/unsent-store.ts";

/** Nobody gets from one window to another and changes the text there in less. */
const pauseMs = 1000;

interface Box {
  isEmpty(): boolean;
  /** Takes over what is stored. */
  show(): void;
  /** Puts what is stored and what the box holds together, in both places. */
  join(): void;
}

/**
 * Decides what a text box does when its draft was written elsewhere. Windows hear of each other late, on a
 * busy machine by a good part of a second. So two may write at once, and the storage has only what came
 * last. That takes the place of another text only if its writer had that one before him. And while the user
 * writes in a window, its box stays as it is, so that what he sends is what he wrote.
 */
export class SharedDraft {
  /** The stored state that the box holds, or held when the user went on writing. */
  heldId = "";
  /** That one, and what other windows have made from it since. */
  private readonly successors = new Set<string>();
  private lastHeard = { id: "", isSuccessor: true, at: Number.NEGATIVE_INFINITY };
  private typedAt = Number.NEGATIVE_INFINITY;
  private isStoring = false;
  private timer: ReturnType<typeof setTimeout> | undefined;

  constructor(
    private readonly entries: UnsentEntries<object>,
    private readonly id: string,
    private readonly box: Box,
  ) {
    this.hold();
  }

  follow(unsent: UnsentStore): Disposer {
    const disposers = new Disposers();
    disposers.add(
      this.entries.onChange((id, change) => {
        if (id !== this.id || this.isStoring) return;
        if (change.kind === "followed") this.hear(change.state);
        else this.take(this.box.show);
      }),
      unsent.beforeFlush.add(() => this.settle(0)),
      () => this.settle(0),
    );
    return () => disposers.dispose();
  }

  /** The box and the storage have the same. */
  hold() {
    this.heldId = originOf(this.entries.stateOf(this.id)).id;
    this.successors.clear();
    this.successors.add(this.heldId);
    this.lastHeard = { id: this.heldId, isSuccessor: true, at: Number.NEGATIVE_INFINITY };
  }

  /** For what the user has changed in this box. Without `store`, the storage keeps what it has. */
  write(store?: () => void) {
    this.typedAt = performance.now();
    if (!store) return this.settle();
    this.isStoring = true;
    store();
    this.isStoring = false;
    this.hold();
  }

  private hear(state: UnsentState | null) {
    // That an entry was removed is forgotten some time later, which says nothing new.
    if (state) {
      const { id, basis } = originOf(state);
      const isSuccessor =
        basis === undefined || this.successors.has(basis) || this.successors.has(id);
      if (isSuccessor) this.successors.add(id);
      this.lastHeard = { id, isSuccessor, at: performance.now() };
    }
    this.settle();
  }

  /** Looks at what is stored now, which may be newer than what this window has heard of. */
  private settle(restMs = pauseMs) {
    clearTimeout(this.timer);
    const stored = this.entries.stateOf(this.id);
    const { id, basis } = originOf(stored);
    if (id === this.heldId) return;
    const { lastHeard, successors, typedAt } = this;
    const isSuccessor = id
      ? successors.has(id) || (basis !== undefined && successors.has(basis))
      : lastHeard.isSuccessor;
    const isHeard = isSuccessor || !id || id === lastHeard.id;
    if (!isHeard && restMs > 0) return;

    // Joined while somebody is writing one of them, two texts would be joined again with each key.
    const isAlone = isSuccessor || this.box.isEmpty();
    const changedAt = isAlone ? typedAt : Math.max(typedAt, lastHeard.at);
    const waitMs = changedAt + restMs - performance.now();
    const isLost = !isSuccessor && !jsonOf(stored);
    if (waitMs > 0 && !isLost) this.timer = setTimeout(() => this.settle(), waitMs);
    else this.take(isSuccessor ? this.box.show : this.box.join);
  }

  private take(change: () => void) {
    const { typedAt } = this;
    this.hold();
    change();
    this.hold();
    this.typedAt = typedAt;
  }
}
