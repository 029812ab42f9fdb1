import { chordOfKey, itemsByChord } from "../chords.ts";
import type { KeyDecision, KeyPress, KeyRule, Keys, WebContents } from "../contract.ts";
import { isolateKeyRule } from "../key-rule.ts";
import { Listeners } from "../listeners.ts";
import { chooseItem } from "../menu-roles.ts";
import type { Memory } from "./host.ts";
import { Noted } from "./noted.ts";

type DecidedKey = [page: WebContents, key: KeyPress, decision: KeyDecision];

/** A key is pressed by `fire(keys, "key", page, key)`. */
export class MemoryKeys extends Noted implements Keys {
  private readonly listeners = new Listeners<{ decided: DecidedKey }>();
  private readonly ownStates = new WeakMap<WebContents, object>();
  private rule: KeyRule = () => ({ prevent: false });
  private sharedState = {};

  constructor(private readonly memory: Memory) {
    super(memory.calls);
  }

  setRule(decide: KeyRule) {
    this.rule = isolateKeyRule(decide);
  }

  setState(shared: object) {
    this.sharedState = shared;
  }

  setPageState(page: WebContents, own: object) {
    this.ownStates.set(page, own);
  }

  on(listener: (...decided: DecidedKey) => void) {
    return this.listeners.add("decided", listener);
  }

  /** Answers whether the page gets the key. */
  fire(_name: "key", page: WebContents, key: KeyPress): boolean {
    const decision = this.rule(key, { ...this.sharedState, ...this.ownStates.get(page) });
    if (decision.keepsNext) {
      const stop = page.on("blur", () => {
        stop();
        this.listeners.emit("decided", page, key, { prevent: true, action: "left" });
      });
    }
    if (decision.prevent || decision.action) this.listeners.emit("decided", page, key, decision);
    if (decision.prevent) return false;
    if (key.type === "keyUp") return true;
    const item = itemsByChord(this.memory.menus.applicationMenu).get(chordOfKey(key));
    if (item) chooseItem(item, page);
    return !item;
  }
}
