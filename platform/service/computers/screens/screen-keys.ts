import { runProcess } from "#shared/device/run-process.ts";

/** Each of them has its capital beside it. */
const letters = [..."àáâãäåæçèéêëìíîïðñòóôõöøùúûüýþāăąćčďđēėęěğģīįķĺļľłńņňőœŕřśşšţťūůűųźżžșț"];
const pairs = ["ßẞ", "ıİ", "ÿŸ", "€£", "§°", "«»", "„“", "”‚", "‘’", "–—", "…•", "¿¡", "µ×", "²³"];

/** Places of a keyboard that nobody here has: for media, and for what other systems call by them. */
const free = [...placesBetween(147, 190), ...placesBetween(208, 255)];

/**
 * Gives a display keys for the accents of Latin scripts. It would learn each of them when it is first pressed, and
 * programs miss that press.
 */
export async function addKeys(display: string, environment: Record<string, string>, cwd: string) {
  const env = { ...process.env, ...environment };
  const options = { cwd, env, input: keyboard(), timeoutMs: 5000 };
  // Without this program the display still learns as it goes.
  await runProcess("xkbcomp", ["-w0", "-", display], options);
}

export function keyboard(): string {
  const all = [...letters.map((letter) => letter + letter.toUpperCase()), ...pairs];
  const keys = all.map((pair, index) => {
    const [plain, shifted] = [...pair].map(keysym);
    return `replace key <I${free[index]}> { [ ${plain}, ${shifted} ] };`;
  });
  return `xkb_keymap {
    xkb_keycodes { include "evdev+aliases(qwerty)" };
    xkb_types { include "complete" };
    xkb_compat { include "complete" };
    xkb_symbols { include "pc+us+inet(evdev)" ${keys.join(" ")} };
  };`;
}

function keysym(sign: string): string {
  return `U${sign.codePointAt(0)?.toString(16).padStart(4, "0")}`;
}

function placesBetween(first: number, last: number): number[] {
  return Array.from({ length: last - first + 1 }, (_, index) => first + index);
}
