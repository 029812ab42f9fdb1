import { chordOfKey, itemsByChord } from "../../chords.ts";
import type {
  KeyDecision,
  KeyPress,
  KeyRule,
  Keys,
  MenuItem,
  WebContents,
} from "../../contract.ts";
import { buildHelpers, isolateKeyRule } from "../../key-rule.ts";
import { Listeners } from "../../listeners.ts";
import { chooseItem } from "../../menu-roles.ts";
import type { ChromiumPage } from "../pages/page.ts";
import { type HeldKeyState, type KeyReport, runKeyAgent } from "./key-agent.ts";

/** By a page, or an input method that composes in it. */
type HeardKey = boolean | "composing";

type DecidedKey = [page: WebContents, key: KeyPress, decision: KeyDecision];

/** Sends the rule with its state to the pages, which decide by themselves, and hears what they did. */
export class ChromiumKeys implements Keys {
  private readonly listeners = new Listeners<{ decided: DecidedKey }>();
  private readonly ownStates = new WeakMap<WebContents, object>();
  private sharedState = {};
  private rule: KeyRule = () => ({ prevent: false });
  private ruleText = String(this.rule);
  private menuItems = new Map<string, MenuItem>();
  private hasChanged = false;
  /** Keys that the display holds, in order. A busy page hears of several at once. */
  private readonly unheard = new Set<(heard: HeardKey) => void>();
  /** Those that a page has first. */
  private readonly undecided = new Set<(heard: HeardKey) => void>();

  constructor(private readonly pages: Set<ChromiumPage>) {}

  setRule(decide: KeyRule) {
    // A text that no page could run fails here, not there.
    this.rule = isolateKeyRule(decide);
    this.ruleText = String(decide);
    this.change();
  }

  setState(shared: object) {
    this.sharedState = shared;
    this.change();
  }

  setPageState(page: WebContents, own: object) {
    this.ownStates.set(page, own);
    this.change();
  }

  on(listener: (...decided: DecidedKey) => void) {
    return this.listeners.add("decided", listener);
  }

  setMenu(items: MenuItem[]) {
    this.menuItems = itemsByChord(items);
    this.change();
  }

  scriptFor(page: WebContents): string {
    const values = [
      this.ruleText,
      chordOfKey,
      JSON.stringify([...this.menuItems.keys()]),
      JSON.stringify(this.stateOf(page)),
    ];
    return `(() => { ${buildHelpers}; (${runKeyAgent})(${values.join()}) })()`;
  }

  /** Whether any page hears of the key that the display holds, before it has acted. */
  hearHeld(typing: Promise<unknown>): Promise<HeardKey> {
    return new Promise((resolve, reject) => {
      this.unheard.add(resolve);
      const forget = () => {
        this.unheard.delete(resolve);
        return this.undecided.delete(resolve);
      };
      typing.then(
        () => resolve(forget()),
        (error) => {
          forget();
          reject(error);
        },
      );
    });
  }

  /** A page has told of the first. */
  noteHeld(state: HeldKeyState = "heard") {
    const waiting = state === "over" ? this.undecided : this.unheard;
    const [hear] = waiting;
    if (!hear) return;
    waiting.delete(hear);
    if (state === "page") this.undecided.add(hear);
    else hear(state === "composing" ? state : true);
  }

  receive(page: WebContents, { key, decision, chord, held }: KeyReport) {
    if (held) this.noteHeld(held);
    if (decision.prevent || decision.action) this.listeners.emit("decided", page, key, decision);
    const item = chord && this.menuItems.get(chord);
    if (item) chooseItem(item, page);
  }

  /** For one that the page itself does not hear of. Answers whether it is for the program. */
  decide(page: WebContents, key: KeyPress, change: Partial<KeyDecision> = {}): boolean {
    const decision = { ...this.rule(key, this.stateOf(page)), ...change };
    const tell = (decision: KeyDecision) =>
      this.receive(page, { type: "key", key, decision, chord: null });
    tell(decision);
    // Somebody else has the keyboard in its place, so the page can't tell that it loses it.
    if (decision.keepsNext) tell({ prevent: true, action: "left" });
    return decision.prevent;
  }

  waitsForTurn(page: WebContents): boolean {
    return this.stateOf(page).waitsForTurn === true;
  }

  private stateOf(page: WebContents): Record<string, unknown> {
    return { ...this.sharedState, ...this.ownStates.get(page) };
  }

  /** Changes of one turn go out together, and only to pages that they concern. */
  private change() {
    if (this.hasChanged) return;
    this.hasChanged = true;
    queueMicrotask(() => {
      this.hasChanged = false;
      for (const page of this.pages) page.target.keys.set(this.scriptFor(page));
    });
  }
}
