import type { KeyDecision, KeyPress, KeyRule } from "../contract.ts";

/** A key that the rule or the application's menu took notice of. */
export interface KeyReport {
  type: "key";
  key: KeyPress;
  decision: KeyDecision;
  /** Of the menu item that the key chooses; the rule comes first. */
  chord: string | null;
}

type KeyAgent = [
  decide: KeyRule,
  chordOf: (key: KeyPress) => string,
  menuChords: string[],
  state: Record<string, unknown>,
];

/**
 * Runs in the agent's world of each document before its scripts, so that the rule sees a key before
 * the page does. Running it again changes the rule and its state.
 */
export function runKeyAgent(...agent: KeyAgent) {
  const world = globalThis as unknown as { hostReport(text: string): void; keyAgent?: KeyAgent };
  const isFirstRun = !world.keyAgent;
  world.keyAgent = agent;
  if (!isFirstRun) return;

  const press = (event: KeyboardEvent) => {
    // Keys that a page makes up are not the user's.
    if (!event.isTrusted) return;
    const [decide, chordOf, menuChords, state] = world.keyAgent as KeyAgent;
    const key: KeyPress = {
      type: event.type === "keydown" ? "keyDown" : "keyUp",
      key: event.key,
      code: event.code,
      meta: event.metaKey,
      control: event.ctrlKey,
      alt: event.altKey,
      shift: event.shiftKey,
    };
    const decision = decide(key, state);
    const chord = chordOf(key);
    const isMenuKey = !decision.prevent && event.type === "keydown" && menuChords.includes(chord);
    if (decision.prevent || isMenuKey) {
      event.preventDefault();
      event.stopImmediatePropagation();
    }
    if (!decision.prevent && !decision.action && !isMenuKey) return;
    const report: KeyReport = { type: "key", key, decision, chord: isMenuKey ? chord : null };
    world.hostReport(JSON.stringify(report));
  };
  addEventListener("keydown", press, true);
  addEventListener("keyup", press, true);
}

/**
 * Keeps Chromium's own commands from the program's users: its downloads, new windows and the like.
 * What the page itself does with a key stays.
 */
export function muteBrowserKeys() {
  const editing = /^([vz]|arrow.*|home|end|backspace|delete|insert|enter| )$/;
  const editingWithoutShift = /^[abcixy]$/;
  const mute = (event: KeyboardEvent) => {
    const key = event.key.toLowerCase();
    const isUnderline = key === "u" && (event.target as HTMLElement).isContentEditable;
    const isEditing =
      editing.test(key) || (!event.shiftKey && (editingWithoutShift.test(key) || isUnderline));
    const isCommand =
      /^f\d+$/.test(key) ||
      ((event.ctrlKey || event.metaKey) && !isEditing) ||
      (event.altKey && /^(arrow(left|right)|home|[ef])$/.test(key)) ||
      (event.shiftKey && key === "escape");
    if (isCommand) event.preventDefault();
  };
  // Added while the key is on its way, the listener comes after those of the page.
  const options = { once: true };
  addEventListener("keydown", () => addEventListener("keydown", mute, options), true);
}
