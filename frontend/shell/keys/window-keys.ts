import type { Keys, WebContents } from "#platform/desktop/contract.ts";
import type { HeldShortcutSession } from "#shared/types/shell-shortcuts.ts";
import type { KeyRuleState, KeySurface, PageKeyState } from "./key-rule.ts";

/** The keys that the client of one window acts on, in all pages of that window and in no others. */
export class WindowKeys {
  private readonly surfaces = new Map<WebContents, KeySurface>();
  private readonly ownStates = new WeakMap<WebContents, PageKeyState>();
  private chords: string[] = [];
  private sessions: HeldShortcutSession[] = [];

  constructor(private readonly keys: Keys) {}

  /** Until the page ends, or the returned function is called. */
  follow(page: WebContents, surface: KeySurface): () => void {
    const unfollow = () => void this.surfaces.delete(page);
    this.surfaces.set(page, surface);
    page.on("destroyed", unfollow);
    this.tell(page, surface);
    return unfollow;
  }

  notePage(page: WebContents, changed: PageKeyState) {
    this.ownStates.set(page, { ...this.ownStates.get(page), ...changed });
    const surface = this.surfaceOf(page);
    if (surface) this.tell(page, surface);
  }

  surfaceOf(page: WebContents): KeySurface | null {
    return this.surfaces.get(page) ?? null;
  }

  /** Most changes concern keys that a page never hands on, and then no page needs a new rule. */
  setChords(chords: string[]) {
    const handedOn = /^((ctrl|meta)\+(?!alt)|alt\+|(shift\+)?f\d+$)/;
    this.chords = chords.filter((chord) => handedOn.test(chord)).sort();
    this.tellAll();
  }

  setHeldSessions(sessions: HeldShortcutSession[]) {
    this.sessions = sessions;
    this.tellAll();
  }

  sessionOf(heldChord: string): HeldShortcutSession | null {
    return this.sessions.find(({ triggerKeys }) => triggerKeys.includes(heldChord)) ?? null;
  }

  private tellAll() {
    for (const [page, surface] of this.surfaces) this.tell(page, surface);
  }

  private tell(page: WebContents, surface: KeySurface) {
    const { chords, sessions } = this;
    const state: KeyRuleState = {
      surface,
      waitsForTurn: surface === "app" || surface === "browser",
      chords,
      heldChords: sessions.flatMap(({ triggerKeys }) => triggerKeys),
      releaseKeys: sessions.flatMap(({ releaseKeys }) => releaseKeys),
      ...this.ownStates.get(page),
    };
    this.keys.setPageState(page, state);
  }
}
