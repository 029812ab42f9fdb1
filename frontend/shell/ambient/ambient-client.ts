import type { Window } from "#platform/desktop/contract.ts";
import type { AmbientAction, AmbientSnapshot, AmbientVoiceKey } from "#shared/types/ambient.ts";

/** The assistant in the page of one of the program's windows. */
export class AmbientClient {
  /** Null while nobody is signed in there. */
  snapshot: AmbientSnapshot | null = null;
  isOpen = false;
  /** What the user has done while the page loads anew. Null when it hears of that itself. */
  private waiting: AmbientAction[] | null = null;

  constructor(readonly window: Window) {
    const wait = () => {
      this.waiting ??= [];
    };
    window.page.on("render-process-gone", wait);
    window.page.on("did-navigate", wait);
  }

  take(snapshot: AmbientSnapshot) {
    this.snapshot = snapshot;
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
