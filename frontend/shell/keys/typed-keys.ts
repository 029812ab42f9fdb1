import type { TypedKey, WebContents, Window } from "#platform/desktop/contract.ts";
import { normalizeForwardedInput } from "#shared/runtime/ground/shortcuts/shortcut-keys.ts";
import { isTextEditingKey } from "#shared/runtime/ground/shortcuts/shortcut-tiers.ts";
import type { ForwardedShortcut } from "#shared/types/shell-shortcuts.ts";
import type { Clock } from "../clock.ts";
import { isOwnPage } from "../ipc/page-calls.ts";

/** What was pressed while one page had the keyboard, and has not acted yet. Without a page it has reached none. */
interface Stretch {
  page: WebContents | null;
  keys: TypedKey[];
  isOver: boolean;
  /** The keys are for the client, also when a new document of the same page asks for them. False after a while. */
  isLent?: boolean;
  stopLoan?(): void;
  /** The first of several letters that were typed here leads the keyboard elsewhere, and the others come back too. */
  givesBack?: boolean;
}

/** A page that hangs does not tell that it has lost the keyboard. */
const longestLeaveMs = 5000;

/** By then the display lets go by itself. */
const longestHoldMs = 1000;

const longestBorrowMs = 10_000;

/** A client that is still loading, or hangs, asks for no keyboard. What was typed for it has no other place. */
const longestLoadMs = 60_000;

/**
 * While the keyboard is on its way from one page of a window to the next, every page hands on what is pressed there.
 * Here it comes into one row, and each key is typed again in its turn, once the page that then has the keyboard asks. What an
 * input method composes is not kept.
 */
export class TypedKeys {
  private row: Stretch[] = [];
  /**
   * Who waits for the next key, and whether it is ready. The last counts, unless it has lost the keyboard already: that
   * comes after what it has asked.
   */
  private readonly asking = new Map<WebContents, boolean>();
  /** Nobody waits for them any more. What they still tell has to go somewhere, unless it was for a site. */
  private readonly hanging = new WeakMap<WebContents, Stretch>();
  /** The user has just pressed into a field of the program's own pages. */
  private isInField = false;
  private cancelLeave: (() => void) | null = null;
  /** How many of the last keys have come back. */
  private backCount = 0;
  /** Each lets go of what the display holds. */
  private readonly holds: ((until?: Promise<void>) => void)[] = [];
  /** Its key leads the keyboard elsewhere. */
  private leaving: WebContents | null = null;
  /** Until the client asks. A site can lead the keyboard to and fro among its frames before that. */
  private lent: Stretch | null = null;
  /** Of the window to which the user goes on, until the keyboard has left this one. */
  private next: TypedKeys | null = null;
  /** Set until the client knows of the tabs in which the user goes on. It would take what is typed for a message. */
  private stopAwaitingTabs: (() => void) | null = null;
  /** Chords of views that the client has not come for yet. */
  private readonly announced = new Map<number, ForwardedShortcut>();
  private lastAnnounced = { number: 0, at: 0 };
  /** The client is there to hear of them. */
  private isHeard = false;
  /** For the client, as soon as it has the keyboard. */
  private readonly shortcuts: ForwardedShortcut[] = [];
  /** Set until the client asks once more. A key would overtake the shortcuts that it was sent. */
  private stopAwaitingAct: (() => void) | null = null;

  constructor(
    private readonly window: Window,
    private readonly clock: Clock,
  ) {}

  /** Until the keyboard is where the last chord leads it, the display holds all other keys, if it can. */
  hold(leaving: WebContents | null = null) {
    this.leaving = leaving;
    this.window.holdKeysInDisplay(new Promise<void>((resolve) => void this.holds.push(resolve)));
  }

  letGo(until?: Promise<void>) {
    for (const letGo of this.holds.splice(0)) letGo(until);
  }

  /**
   * The user goes on in tabs that are on their way to another window. What this one has kept, and is still pressed here, comes
   * there before all else.
   */
  leadTo(next: TypedKeys) {
    const { page } = this.window;
    if (next === this) return;
    next.awaitTabs();
    if (!this.window.isFocused()) return;
    this.next = next;
    const { keys } = next.stretchOf(page);
    for (const kept of this.row) if (kept.page === page) keys.push(...kept.keys.splice(0));
  }

  private awaitTabs() {
    this.stopAwaitingTabs?.();
    this.stopAwaitingTabs = this.clock.after(longestLoadMs, () => {
      this.drop();
      this.noteTabs();
    });
  }

  /** The client has them, and knows whom the next letters are for. */
  noteTabs() {
    this.stopAwaitingTabs?.();
    this.stopAwaitingTabs = null;
    this.answer();
  }

  /** What is pressed in the view from now on is for the client, which is about to ask for the keyboard. */
  lend(view: WebContents) {
    const stretch = this.stretchOf(view);
    stretch.isLent = true;
    this.lent = stretch;
    this.awaitClient(stretch);
  }

  /** It may have come and gone without a word. What is left is for the view then. */
  private awaitClient(stretch: Stretch) {
    stretch.stopLoan?.();
    stretch.stopLoan = this.clock.after(longestBorrowMs, () => {
      if (this.announced.size > 0) this.awaitClient(stretch);
      else this.endLoan(stretch);
    });
  }

  private endLoan(stretch: Stretch) {
    stretch.stopLoan?.();
    stretch.isLent = false;
    if (this.lent === stretch) this.lent = null;
    if (!stretch.isOver && this.asking.size === 0) this.type([]);
    // The view may have nothing more to tell.
    stretch.isOver = true;
  }

  /** The client does not come for its chords. No site is to get what was typed after them. */
  private giveUpClient() {
    this.announced.clear();
    if (!this.lent) return;
    this.lent.keys.length = 0;
    this.endLoan(this.lent);
  }

  /** The client expects the keyboard first. One that is loading hears of the chord as soon as it can act on it. */
  announce(view: WebContents, shortcut: ForwardedShortcut) {
    this.hold(view);
    const number = this.lastAnnounced.number + 1;
    this.lastAnnounced = { number, at: this.clock.now };
    const announced = { ...shortcut, number };
    this.announced.set(number, announced);
    this.clock.after(longestLoadMs, () => {
      if (!this.announced.delete(number) || this.announced.size > 0) return;
      this.giveUpClient();
      this.answer();
    });
    if (this.isHeard) this.window.page.send("focus:lent", announced);
  }

  noteClient(isThere: boolean) {
    this.isHeard = isThere;
    if (!isThere) return;
    for (const shortcut of this.announced.values()) this.window.page.send("focus:lent", shortcut);
  }

  /** False for one that the user has given up while the client hung. */
  awaitsClient({ number = 0 }: ForwardedShortcut): boolean {
    return this.announced.has(number);
  }

  /** It acts before all that was pressed after it. */
  sendShortcut({ number = 0, ...shortcut }: ForwardedShortcut) {
    this.announced.delete(number);
    this.shortcuts.push(shortcut);
    if (this.has(this.window.page)) this.sendShortcuts();
  }

  keep(page: WebContents, key: TypedKey) {
    if (this.next && page === this.window.page) return void this.next.keep(page, key);
    const late = isOwnPage(page) ? undefined : this.hanging.get(page);
    const isForSite = late !== undefined && late.isLent === undefined;
    if (isForSite && this.isInField && !isChord(key)) return;
    this.stretchOf(page).keys.push(key);
    if (!isChord(key)) return;
    // It has yet to act.
    this.hold();
    this.answer();
  }

  /** It was typed again, but not where it belongs. */
  takeBack(page: WebContents, key: TypedKey) {
    const stretch = this.stretchOf(page);
    stretch.givesBack = true;
    (this.row[0] ?? stretch).keys.splice(this.backCount++, 0, key);
  }

  /**
   * They were for a page that does not come, or for another than the one whose field is pressed. A chord is for the client,
   * as is what follows it.
   */
  drop(pressed?: WebContents) {
    this.endLead();
    for (const { page, keys, isOver, isLent } of this.row) {
      if (pressed && (isLent || (page === pressed && !isOver))) return;
      const chord = keys.findIndex(isChord);
      keys.splice(0, chord < 0 ? keys.length : chord);
      if (chord >= 0) return;
    }
  }

  /**
   * The page has the keyboard. Until it is ready only a chord can act there. In a web page all but letters can, and who
   * presses a chord after them no longer waits for a field.
   */
  ask(page: WebContents, isReady = true) {
    // The system may have refused the keyboard to the next window.
    if (isReady && page === this.window.page) this.endLead();
    const { isLent } = this.stretchOf(page);
    if (isOwnPage(page)) this.lent = null;
    if (isLent || this.lent?.page === page) return;
    if (page !== this.leaving) this.leaving = null;
    this.asking.delete(page);
    this.asking.set(page, isReady);
    if (page === this.window.page) {
      this.stopAwaitingAct?.();
      this.stopAwaitingAct = null;
      this.sendShortcuts();
    }
    this.answer();
  }

  /** A frame of another site has taken the page's keyboard by itself. What was typed before is not for that. */
  noteIntruder(page: WebContents) {
    if (!this.stretchOf(page).isLent && this.lent?.page !== page) this.drop();
  }

  /** The page has lost the keyboard, and has told of all that was pressed until then. */
  noteLeft(page: WebContents) {
    if (page === this.window.page) this.endLead();
    this.end(page);
    this.asking.delete(page);
    const isLeft = this.row.some(({ page, keys, isOver }) => keys.length > 0 || !(page || isOver));
    // Whoever has the keyboard now believes that nothing is left, and asks once more.
    if (this.hanging.delete(page) && isLeft && this.asking.size === 0) this.type([]);
    this.answer();
  }

  /** The user has pressed something in the page, and goes on there whatever other pages are still busy with. */
  notePress(page: WebContents) {
    this.endLead();
    if (!isOwnPage(page)) {
      this.isInField = false;
      // A busy page tells late of one that came before the chord.
      const isLater = this.clock.now - this.lastAnnounced.at > longestHoldMs;
      if (this.announced.size > 0 && isLater) this.giveUpClient();
    }
    if (this.asking.has(page)) this.asking.set(page, true);
    this.giveUpBefore(page);
    this.noteTabs();
  }

  /** Of the program's own pages, which alone know whether it was a field. */
  notePlace(page: WebContents, isInField: boolean) {
    this.isInField = isInField;
    this.cancelLeave?.();
    if (!isInField) return;
    this.cancelLeave = this.clock.after(longestLeaveMs, () => {
      this.isInField = false;
    });
    // Nor is what was typed here for dragged tabs that this client does not know yet.
    this.drop(this.stopAwaitingTabs ? undefined : page);
    this.giveUpBefore(page);
  }

  private endLead() {
    this.next?.noteLeft(this.window.page);
    this.next = null;
  }

  private answer() {
    const [page, isReady] = this.lastAsking;
    const isBehind = this.stopAwaitingTabs || this.stopAwaitingAct || this.announced.size > 0;
    if (!page || (isBehind && page === this.window.page)) return;
    this.row = this.row.filter(({ isOver, keys }) => !isOver || keys.length > 0);
    const returning = this.row.find((stretch) => stretch.givesBack && !stretch.isOver);
    if (returning && returning.page !== page) return this.awaitEnd(returning);
    const next = this.row.find(
      (stretch) => stretch.keys.length > 0 || !(stretch.isOver || stretch.page === page),
    );
    const [key] = next?.keys ?? [];
    if (next && !key) return this.awaitEnd(next);
    // What it opens in a page that is losing the keyboard comes after letters that are typed in the next one.
    const actsAnyway = isOwnPage(page)
      ? key && isChord(key) && page.isFocused()
      : !(key && isLetter(key)) || this.row.some(({ keys }) => keys.some(isChord));
    if (!isReady && !actsAnyway) return;
    this.asking.clear();
    this.backCount = 0;
    if (returning) returning.givesBack = false;
    // Only letters hardly ever lead the next key elsewhere.
    const end = next?.keys.findIndex((key) => !isLetter(key)) ?? 0;
    const typing = this.type(
      next?.keys.splice(0, end < 0 ? next.keys.length : Math.max(end, 1)) ?? [],
    );
    if (key || isOwnPage(page)) return;
    // Nobody waits for a page of somebody else, once it gets its keys itself.
    this.end(page);
    if (page !== this.leaving) this.letGo(typing);
  }

  private end(page: WebContents) {
    for (const stretch of this.row) if (stretch.page === page) stretch.isOver = true;
  }

  private awaitEnd(stretch: Stretch) {
    const { page } = stretch;
    if (!page) return;
    const isGone = page.isDestroyed() || page.isCrashed();
    this.clock.after(isGone ? 0 : longestLeaveMs, () => {
      const [asking = page] = this.lastAsking;
      if (asking === page) return;
      this.giveUp(stretch);
      this.answer();
    });
  }

  private giveUpBefore(page: WebContents) {
    for (const stretch of this.row) {
      if (stretch.page === page && !stretch.isOver) break;
      this.giveUp(stretch);
    }
  }

  private giveUp(stretch: Stretch) {
    if (!stretch.page || stretch.isOver) return;
    this.hanging.set(stretch.page, stretch);
    this.asking.delete(stretch.page);
    stretch.isOver = true;
  }

  private get lastAsking(): [page?: WebContents, isReady?: boolean] {
    return [...this.asking].at(-1) ?? [];
  }

  /** Resolves when they have come. What is pressed after them would overtake them. */
  private async type(keys: TypedKey[]) {
    if (!this.window.isDestroyed()) await this.window.typeAgain(keys);
  }

  private has(page: WebContents): boolean {
    return this.row.some((stretch) => stretch.page === page && !stretch.isOver);
  }

  private stretchOf(page: WebContents): Stretch {
    const current = this.row.find((stretch) => stretch.page === page && !stretch.isOver);
    if (current) return current;
    const strays: Stretch = { page: null, keys: [], isOver: false };
    const stretch: Stretch = { page, keys: [], isOver: false };
    this.row.push(strays, stretch);
    this.window.takeStrayKeys().then((keys) => {
      strays.keys.push(...keys);
      strays.isOver = true;
      this.answer();
    });
    return stretch;
  }

  private sendShortcuts() {
    const { page: client } = this.window;
    if (this.shortcuts.length === 0) return;
    this.stopAwaitingAct?.();
    this.stopAwaitingAct = this.clock.after(longestHoldMs, () => {
      this.stopAwaitingAct = null;
      this.answer();
    });
    for (const shortcut of this.shortcuts.splice(0)) {
      if (shortcut.isForAddress) client.send("tovane:focus-omnibox", null);
      else client.send("shortcut:forward", shortcut);
    }
  }
}

function isLetter({ key, control, alt, meta }: TypedKey): boolean {
  return [...key].length === 1 && !control && !alt && !meta;
}

/** It needs nothing that can be typed into. */
function isChord(key: TypedKey): boolean {
  const hasModifier = key.control || key.alt || key.meta;
  return hasModifier && !isTextEditingKey(normalizeForwardedInput({ type: "keyDown", ...key }));
}
