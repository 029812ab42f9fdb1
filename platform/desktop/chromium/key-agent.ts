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

export interface KeyAgentWorld {
  hostReport(text: string): void;
  keyAgent?: KeyAgent;
  /** That key was pressed before the keyboard has come here, and keeps what is typed next. */
  keepAfter(key: KeyPress): void;
  /** The keyboard may have gone by before the document had it. */
  noteLeft(): void;
}

/**
 * Runs in the agent's world of each document before its scripts, so that the rule sees a key before
 * the page does. Running it again changes the rule and its state.
 */
export function runKeyAgent(...agent: KeyAgent) {
  const world = globalThis as unknown as KeyAgentWorld;
  const isFirstRun = !world.keyAgent;
  world.keyAgent = agent;
  if (!isFirstRun) return;

  /**
   * Only a client that has just gone away leaves the keyboard here. Keys count by when they were pressed: a busy page
   * hears of them late.
   */
  const longestKeepMs = 5000;
  const longestHoldMs = 300;
  const longestRecentMs = 1000;
  let keepsUntil = 0;
  /** After which the page still has the keyboard. */
  let keepingKey: KeyPress | null = null;
  /** Typed since the keyboard has come here. */
  let recent: KeyPress[] = [];
  let recentUntil = 0;
  /** Neither a chord nor a modifier. */
  const isTyped = ({ key, altKey, ctrlKey, metaKey }: KeyboardEvent) =>
    (key.length === 1 || key === "Enter" || key === "Backspace") && !altKey && !ctrlKey && !metaKey;

  /** The keyboard has gone to whatever that key has opened. */
  let isLent = false;
  /** Typed since the keyboard is back, and until that which was typed for this page elsewhere has come too. */
  let held: string | null = null;
  let timer: ReturnType<typeof setTimeout> | undefined;
  const hold = () => {
    isLent = false;
    held = "";
    timer = setTimeout(release, longestHoldMs);
  };
  const release = () => {
    const text = held;
    held = null;
    clearTimeout(timer);
    if (text) document.execCommand("insertText", false, text);
  };

  const report = (key: KeyPress, decision: KeyDecision, chord: string | null) => {
    const message: KeyReport = { type: "key", key, decision, chord };
    world.hostReport(JSON.stringify(message));
  };

  const keep = (key: KeyPress, since: number) => {
    keepsUntil = since + longestKeepMs;
    keepingKey = key;
    recent = [];
    recentUntil = 0;
  };
  const noteLeft = () => {
    if (!keepingKey) return;
    isLent = true;
    report(keepingKey, { prevent: true, action: "left" }, null);
    keepsUntil = 0;
    keepingKey = null;
  };
  world.keepAfter = (key) => {
    // They were typed after it, and are not for this page.
    held = null;
    clearTimeout(timer);
    for (const letter of recent) report(letter, { prevent: true, action: "kept" }, null);
    keep(key, performance.now());
  };
  world.noteLeft = () => {
    if (!document.hasFocus()) noteLeft();
  };

  const press = (event: KeyboardEvent) => {
    // Keys that a page makes up are not the user's.
    if (!event.isTrusted) return;
    const [decide, chordOf, menuChords, state] = world.keyAgent as KeyAgent;
    // Within a component, the event names only that.
    const [target] = event.composedPath();
    const key: KeyPress = {
      type: event.type === "keydown" ? "keyDown" : "keyUp",
      key: event.key,
      code: event.code,
      meta: event.metaKey,
      control: event.ctrlKey,
      alt: event.altKey,
      shift: event.shiftKey,
      time: performance.timeOrigin + event.timeStamp,
      isMainFrame: window.top === window,
      isEditable:
        target instanceof HTMLElement &&
        (target.isContentEditable || /^(INPUT|TEXTAREA|SELECT)$/.test(target.tagName)),
    };
    const isTypedNow = event.type === "keydown" && isTyped(event);
    if (isTypedNow && event.timeStamp < recentUntil) recent.push(key);
    if (held !== null && isTypedNow && key.isEditable) {
      if (event.key.length === 1) {
        held += event.key;
        event.preventDefault();
        event.stopImmediatePropagation();
        return;
      }
      release();
    }
    const isKept = isTypedNow && event.timeStamp < keepsUntil;
    const decision = isKept ? { prevent: true, action: "kept" } : decide(key, state);
    if (decision.keepsNext) {
      release();
      keep(key, event.timeStamp);
    }
    const chord = chordOf(key);
    const isMenuKey = !decision.prevent && event.type === "keydown" && menuChords.includes(chord);
    if (decision.prevent || isMenuKey) {
      event.preventDefault();
      event.stopImmediatePropagation();
    }
    if (!decision.prevent && !decision.action && !isMenuKey) return;
    report(key, decision, isMenuKey ? chord : null);
  };
  addEventListener("keydown", press, true);
  addEventListener("keyup", press, true);
  addEventListener("blur", ({ target, currentTarget }) => {
    if (target !== currentTarget) return;
    release();
    recentUntil = 0;
    noteLeft();
  });
  addEventListener("focus", ({ target, currentTarget, timeStamp }) => {
    if (target !== currentTarget || keepingKey) return;
    recent = [];
    recentUntil = timeStamp + longestRecentMs;
    if (isLent) hold();
  });
  addEventListener("pointerdown", release, true);
  addEventListener("desktop-keys-returned", release);
}

/**
 * Keeps Chromium's own commands from the program's users: its settings, downloads, new windows and the
 * like. Of the keys with Control or Alt only those pass that edit text or move in it.
 */
export function muteBrowserKeys() {
  const editing = /^(arrow.*|home|end|backspace|enter|[ vz])$/;
  const editingWithoutShift = /^(delete|insert|[abcixy])$/;
  const moving = /^(arrow(up|down)|backspace|enter|tab|alt|control|shift|meta)$/;
  const browserKey = /^(f\d+|(browser|launch|zoom|mail).*|close|new|open|save|print|find|help)$/;

  const isCommand = (event: KeyboardEvent) => {
    // Where a key writes no Latin letter, Chromium goes by its place.
    const [, placed] = /^Key([A-Z])$/.exec(event.code) ?? [];
    const key = (placed && event.key > "\x7f" ? placed : event.key).toLowerCase();
    // It writes the third sign of a key.
    if (event.getModifierState("AltGraph")) return false;
    if (browserKey.test(key) || (event.shiftKey && key === "escape")) return true;
    if (event.altKey) return !moving.test(key);
    if (!event.ctrlKey && !event.metaKey) return false;
    const isUnderline = key === "u" && (event.target as HTMLElement).isContentEditable;
    return !(
      editing.test(key) ||
      (!event.shiftKey && (editingWithoutShift.test(key) || isUnderline))
    );
  };

  let lastPress = new AbortController();
  const follow = (event: KeyboardEvent) => {
    lastPress.abort();
    if (!isCommand(event)) return;
    lastPress = new AbortController();
    const { signal } = lastPress;
    // Added while the key is on its way, these listeners come after those of the page. One that stops the key
    // on its way must not hand it to Chromium either.
    for (const node of event.composedPath()) {
      const mute = () => {
        if (node === window || event.cancelBubble) event.preventDefault();
      };
      node.addEventListener("keydown", mute, { signal });
    }
  };
  addEventListener("keydown", follow, true);
}

/**
 * Control and the wheel open Chromium's bubble for a zoom that no page has. A listener that can take the wheel
 * lets the first step of each scroll wait for the page, so it is there only while Control may be held.
 */
export function muteZoomWheel() {
  const take = (event: WheelEvent) => {
    if (event.ctrlKey) event.preventDefault();
  };
  /** Without the keyboard a document does not hear of Control. */
  let hearsKeys = document.hasFocus();
  let isTaking = false;
  const follow = ({ ctrlKey }: { ctrlKey: boolean }) => {
    const mayZoom = ctrlKey || !hearsKeys;
    if (mayZoom === isTaking) return;
    isTaking = mayZoom;
    if (mayZoom) addEventListener("wheel", take, { passive: false });
    else removeEventListener("wheel", take);
  };
  for (const type of ["keydown", "keyup", "pointermove"] as const) {
    addEventListener(type, follow, { capture: true, passive: true });
  }
  addEventListener("focus", () => {
    hearsKeys = true;
  });
  addEventListener("blur", () => {
    hearsKeys = false;
    follow({ ctrlKey: false });
  });
  follow({ ctrlKey: false });
}
