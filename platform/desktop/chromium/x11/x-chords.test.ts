/*
 * Checks which grabs XChords asks of a replaced KeyHolder.hold when a chord is taken, the layout
 * changes, the chord is given back or the grab is refused.
 */
import { expect, test, vi } from "vitest";
import type { XEvent } from "x11";
import { KeyHolder } from "../keys/key-holder.ts";
import { XChords } from "./x-chords.ts";
import type { XServer } from "./x-server.ts";

test("a chord of all programs goes along with the keyboard's layout, and is given back", async () => {
  const keys = (letters: string) => [...letters].map((letter) => [letter.charCodeAt(0)]);
  let layout = keys("qwerty");
  let send = (_: Partial<XEvent>) => {};
  const server = {
    root: 1,
    atom: async () => 0,
    ask: async () => layout,
    on: (listener: typeof send) => {
      send = listener;
    },
  };
  const hold = vi.spyOn(KeyHolder.prototype, "hold").mockResolvedValue(true);

  const chords = await XChords.open(server as unknown as XServer);
  const giveBack = await chords.take("Alt+T", () => {});
  const alt = 8;
  // The window and its pairs of modifiers and keycode; 1 is the root, where chords of all programs
  // are held.
  const held = () => hold.mock.lastCall?.slice(0, 2);
  expect(held()).toEqual([1, [[alt, 12]]]);
  layout = keys("asdfgt");
  send({ name: "MappingNotify" });
  await vi.waitFor(() => expect(held()).toEqual([1, [[alt, 13]]]));
  giveBack?.();
  // Giving back holds the root anew with the chords that are left, here none, once the layout has
  // been awaited.
  await vi.waitFor(() => expect(held()).toEqual([1, []]));

  // When the hold is refused, take drops the chord itself and answers null.
  hold.mockResolvedValue(false);
  expect(await chords.take("Alt+T", () => {})).toBeNull();
});
