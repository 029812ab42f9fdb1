/** Turn lines round, so that a text seems to say something else. */
const turning = /[\u202a-\u202e\u2066-\u2069]/gu;

/** Nobody sees these, but a model can read them. A black flag with a few of them is that of a country. */
const unseen = /\u{1f3f4}[\u{e0030}-\u{e007a}]{3,6}\u{e007f}|[\u{e0000}-\u{e007f}]+/gu;

/** One or two join letters and pictures. More of them are a code. */
const unseenCode = /[\u200b-\u200f\u2060-\u2064\ufeff\p{Variation_Selector}]{3,}/gu;

const somethingSeen = /[^\s\p{C}\u115f\u1160\u2800\u3164\uffa0]/u;

const maxEmptyLines = 2;

/** A text that the user decides by, with all that would be hidden in it, or that would push its end out of sight. */
export function inPlainSight(text: string): string {
  const shown = text
    .replace(turning, (letter) => `[U+${codeOf(letter)}]`)
    .replace(unseen, (letters) =>
      isFlag(letters) ? letters : `[hidden text: ${visible(letters)}]`,
    )
    .replace(unseenCode, (letters) => `[${Array.from(letters).length} hidden characters]`);
  const lines: string[] = [];
  let empty: string[] = [];
  const endGap = () => {
    lines.push(...(empty.length > maxEmptyLines ? [`[${empty.length} empty lines]`] : empty));
    empty = [];
  };
  for (const line of shown.split("\n")) {
    if (!somethingSeen.test(line)) {
      empty.push(line);
      continue;
    }
    endGap();
    lines.push(line);
  }
  endGap();
  return lines.join("\n");
}

/**
 * A text as people read it, for a model that takes it as their word. Signs for the direction stay, which Arabic and Hebrew
 * need.
 */
export function asSeen(text: string): string {
  return text
    .replace(unseen, (letters) => (isFlag(letters) ? letters : ""))
    .replace(unseenCode, "");
}

function isFlag(letters: string): boolean {
  return letters.startsWith("\u{1f3f4}");
}

function codeOf(letter: string): string {
  return (letter.codePointAt(0) ?? 0).toString(16).toUpperCase();
}

/** Each stands for a letter of ASCII. */
function visible(letters: string): string {
  return Array.from(letters, (letter) => {
    const code = (letter.codePointAt(0) ?? 0) - 0xe0000;
    return code >= 0x20 && code < 0x7f ? String.fromCharCode(code) : "";
  }).join("");
}
