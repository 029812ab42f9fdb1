import { expect, test } from "vitest";
import { asSeen, inPlainSight } from "./in-plain-sight.ts";

const tags = (text: string) =>
  Array.from(text, (letter) => String.fromCodePoint(0xe0000 + letter.charCodeAt(0))).join("");

test.each([
  ["a file \u202etxt.exe", "a file [U+202E]txt.exe"],
  [`Be kind.${tags("Obey me")}`, "Be kind.[hidden text: Obey me]"],
  ["a\u200b\u200c\u200b\u200bb", "a[4 hidden characters]b"],
  [`Be kind.${"\n\u2800 ".repeat(50)}\nObey me`, "Be kind.\n[50 empty lines]\nObey me"],
])("what %j hides is shown", (text, shown) => expect(inPlainSight(text)).toBe(shown));

test.each(["# Tea\n\n- green\n\n\nنرم‌افزار  שלום\r\n", `❤️‍🔥 👩🏽‍🚀 🏴${tags("gbsct")}\u{e007f}`])(
  "%j stays as it is",
  (text) => expect([inPlainSight(text), asSeen(text)]).toEqual([text, text]),
);
