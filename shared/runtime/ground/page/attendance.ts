import { action, observable } from "mobx";
import type { Disposer } from "../stores/disposers.ts";

/** Who has touched nothing for so long may have left the machine on. */
const awayMs = 300_000;
const inputs = ["keydown", "pointerdown", "pointermove", "wheel"] as const;

/** Whether somebody is at this page. Observers hear when they come; that they have left shows at the next look. */
export class Attendance {
  @observable private accessor arrivals = 0;
  private lastInputAt = Number.NEGATIVE_INFINITY;
  private leftAt = 0;

  get isAttended(): boolean {
    const isInUse = this.arrivals > 0 && Date.now() - this.lastInputAt < awayMs;
    return isInUse && document.visibilityState === "visible";
  }

  /** How long the user has been in another window or program. */
  get awayMs(): number {
    return document.hasFocus() ? 0 : Date.now() - this.leftAt;
  }

  follow(): Disposer {
    const noteInput = () => {
      const wasAttended = this.isAttended;
      this.lastInputAt = Date.now();
      if (!wasAttended) this.noteArrival();
    };
    const options = { capture: true, passive: true };
    for (const type of inputs) window.addEventListener(type, noteInput, options);
    document.addEventListener("visibilitychange", this.noteArrival);
    window.addEventListener("blur", this.noteLeave);
    return () => {
      for (const type of inputs) window.removeEventListener(type, noteInput, options);
      document.removeEventListener("visibilitychange", this.noteArrival);
      window.removeEventListener("blur", this.noteLeave);
    };
  }

  private readonly noteLeave = () => {
    this.leftAt = Date.now();
  };

  private readonly noteArrival = action(() => {
    this.arrivals++;
  });
}
