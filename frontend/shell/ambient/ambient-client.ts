import type { Window } from "#platform/desktop/contract.ts";
import type { Disposer } from "#shared/runtime/ground/stores/disposers.ts";
import type { AmbientAction, AmbientSnapshot, AmbientVoiceKey } from "#shared/types/ambient.ts";
import type { Clock } from "../clock.ts";

/** A page that loads anew has nobody signed in at first. */
const signInMs = 5000;

/** The assistant in the page of one of the program's windows. */
export class AmbientClient {
  isOpen = false;
  private isSignedIn = true;
  private stopDoubting: Disposer | null = null;
  private lastSnapshot: AmbientSnapshot | null = null;
  /** What the user has done while the page loads anew. Null when it hears of that itself. */
  private waiting: AmbientAction[] | null = null;

  constructor(
    readonly window: Window,
    private readonly clock: Clock,
    private readonly onChange: () => void,
  ) {
    const wait = () => {
      this.waiting ??= [];
    };
    window.page.on("render-process-gone", wait);
    window.page.on("did-navigate", wait);
  }

  /** Null while nobody could be asked there. */
  get snapshot(): AmbientSnapshot | null {
    return this.isSignedIn ? this.lastSnapshot : null;
  }

  noteSignIn(isSignedIn: boolean) {
    this.stopDoubting?.();
    const note = () => {
      this.isSignedIn = isSignedIn;
      this.onChange();
    };
    if (isSignedIn || !this.waiting) note();
    else this.stopDoubting = this.clock.after(signInMs, note);
  }

  take(snapshot: AmbientSnapshot) {
    this.lastSnapshot = snapshot;
    const { waiting } = this;
    this.waiting = null;
    for (const action of waiting ?? []) this.act(action);
  }

  act(action: AmbientAction) {
    if (this.waiting) this.waiting.push(action);
    else this.window.page.send("ambient:action", action);
    if (action.type === "openThread" || action.type === "openLink") this.window.show();
  }

  tellVoiceKey(type: AmbientVoiceKey["type"]) {
    if (!this.window.isDestroyed()) this.window.page.send("ambient:voice-key", { type });
  }
}
