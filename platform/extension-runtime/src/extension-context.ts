import type { WebContents, WorldPlace } from "../../desktop/contract.ts";
import type { ContextKind, RuntimeWord } from "./protocol.ts";
import type { RunningExtension } from "./running-extension.ts";

let lastNumber = 0;

export function answerPlace(place: WorldPlace, word: RuntimeWord) {
  const text = JSON.stringify(JSON.stringify(word));
  // It may have gone.
  place.run(`receive(${text})`).catch(() => {});
}

/** Where code of an extension runs: its worker, one of its pages, or its world in a site's document. Or who talks to it. */
export class ExtensionContext {
  readonly number = ++lastNumber;
  readonly listens = new Set<string>();
  /** Until its first scripts have run. */
  private waiting: RuntimeWord[] | null = [];

  constructor(
    readonly extension: RunningExtension,
    readonly kind: ContextKind,
    readonly place: WorldPlace,
  ) {}

  /** It shares a process with the site, which may have taken that over. */
  get isInSite(): boolean {
    return this.kind !== "worker" && this.kind !== "page";
  }

  get page(): WebContents {
    return this.place.document.page;
  }

  send(...word: RuntimeWord) {
    if (this.waiting) return void this.waiting.push(word);
    answerPlace(this.place, word);
  }

  begin() {
    const words = this.waiting ?? [];
    this.waiting = null;
    for (const word of words) this.send(...word);
  }
}
