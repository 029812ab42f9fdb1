import type { PageDebugger } from "#platform/desktop/contract.ts";

/** Keys that write nothing, or no letter, by their number on the keyboard. */
const codes: Record<string, number> = {
  Backspace: 8,
  Tab: 9,
  Enter: 13,
  Escape: 27,
  " ": 32,
  PageUp: 33,
  PageDown: 34,
  End: 35,
  Home: 36,
  ArrowLeft: 37,
  ArrowUp: 38,
  ArrowRight: 39,
  ArrowDown: 40,
  Delete: 46,
};

const modifierBits: Record<string, number> = { Alt: 1, Control: 2, Meta: 4, Shift: 8 };

/** Presses and releases a key, such as "Tab" or "Shift+Tab". */
export async function pressKey(page: PageDebugger, chord: string) {
  const names = chord === "+" ? ["+"] : chord.split("+");
  const key = names.pop() ?? "";
  const modifiers = names.reduce((bits, name) => bits + (modifierBits[name] ?? 0), 0);
  const written = key === "Enter" ? "\r" : key.length === 1 ? key : undefined;
  const text = modifiers & ~8 ? undefined : written;
  const windowsVirtualKeyCode = codes[key] ?? key.toUpperCase().charCodeAt(0);
  const code = /^[a-z]$/i.test(key) ? `Key${key.toUpperCase()}` : key;
  const press = { key, code, modifiers, windowsVirtualKeyCode };
  await page.send("Input.dispatchKeyEvent", {
    type: text ? "keyDown" : "rawKeyDown",
    text,
    ...press,
  });
  await page.send("Input.dispatchKeyEvent", { type: "keyUp", ...press });
}
