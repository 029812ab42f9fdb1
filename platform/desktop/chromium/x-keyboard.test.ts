/*
 * Drives XKeyboard against a fake X server that remembers just which keycodes are grabbed. Layout
 * changes come in as events through the captured listener, and the chord has to move to whichever
 * key then writes its letter.
 */
import { expect, test, vi } from "vitest";
import type { XEvent } from "x11";
import { XKeyboard } from "./x-keyboard.ts";
import { XServer } from "./x-server.ts";

test("a chord and the keys that are followed go along with the keyboard's layout", async () => {
  const keys = (letters: string) => [...letters].map((letter) => [letter.charCodeAt(0)]);
  let layout = keys("qwerty");
  const grabbed = new Set<number>();
  let send = (_: Partial<XEvent>) => {};
  vi.spyOn(XServer, "connect").mockResolvedValue({
    root: 1,
    extension: async () => ({ tell() {} }),
    on: (listener: typeof send) => {
      send = listener;
    },
    ask: async (request: string, ...values: number[]) => {
      // The keycode follows the root, the owner flag and the modifiers. The four grabs, one for
      // each state of the locks, end up as one entry of the set.
      if (request === "GrabKey") grabbed.add(values[3] as number);
      return layout;
    },
    tell: (request: string, _: number, keycode: number) => {
      if (request === "UngrabKey") grabbed.delete(keycode);
    },
  } as unknown as XServer);

  const keyboard = await XKeyboard.open();
  const press = vi.fn();
  const giveBack = await keyboard.take("Alt+T", press);
  expect([...grabbed]).toEqual([12]);
  // Keycodes start at 8, so t at index 5 of "asdfgt" is 13. No key of the Cyrillic layout writes
  // t, so the chord stays at 13.
  for (const [letters, keycode] of [
    ["asdfgt", 13],
    ["йцукен", 13],
    ["tyuiop", 8],
  ] as const) {
    layout = keys(letters);
    send({ name: "MappingNotify", request: 1 });
    await vi.waitFor(() => expect([...grabbed]).toEqual([keycode]));
  }
  expect(["t", "y"].map((letter) => keyboard.writes(9, letter.charCodeAt(0)))).toEqual([
    false,
    true,
  ]);
  send({ name: "KeyPress", keycode: 8 });
  expect(press).toHaveBeenCalledTimes(1);
  giveBack?.();
  expect(grabbed.size).toBe(0);
});
