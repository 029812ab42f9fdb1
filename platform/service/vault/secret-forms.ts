/** Shorter pieces stand in ordinary texts by chance. */
const minPiece = 6;
/** A PIN, for one. The same digits stand within longer numbers by chance. */
const shortNumber = /^\d{1,8}$/;
/**
 * As in "0,4711 eV" and "1,250.50 a day". In "17,4711,Anna", where it is all of a line, and at the end of one as in
 * "Room 12,4711", the comma may part two values.
 */
const numberWithComma =
  /(?<![^\s;|"€$£])(?!^[\d.,]+$|(?<=\S )[1-9]\d*,(?!\d{3}$)\d+$)[-+−]?\d+(?:[.,]\d{3})*,\d+(?:\.\d+)?(?=[.,]?(?:[\s;|"€%]|$))/;
/** "Summer Gala 2027" is the name of something, of which people make the password "SummerGala2027". */
const nameInWords = /^\p{Lu}\p{Ll}+(?: (?:\p{Lu}\p{Ll}+|\d+))+$/u;

/** Such as "[default]", and the first line of a key. */
const heading = /^(?:\[[\w .-]+\]|-+[A-Z ]+-+)$/;
/** A name with nothing, a plain word or a short number, as in "users:", "DEBUG=true" and "apiVersion: v1". */
const plainLine = /^([^=:]+)[=:][\s"'[{]*(\p{L}*|v?\d{1,5})[\s"'\]},;]*$/u;
const nameOfSecret = /pass|pwd|pin|secret|key|token|auth|cred/i;

/** How a value may stand in a text: as it is written, and without white space also as base64, in an address or in JSON. */
export function formsOfSecret(value: string): string[] {
  const lines = value.split("\n").map((line) => line.trim());
  const pieces = lines.length > 1 ? [value, ...lines.filter(isSecretLine)] : [value];
  const forms = pieces.flatMap((piece) => [
    piece,
    JSON.stringify(piece).slice(1, -1),
    encodeURIComponent(piece),
    encodeURI(piece),
    new URLSearchParams([["", piece]]).toString().slice(1),
    ...(piece.length >= minPiece ? base64Forms(piece) : []),
    ...(piece.length >= minPiece ? [Buffer.from(piece).toString("hex")] : []),
  ]);
  const written = pieces.map((piece) => piece.trim());
  return [...new Set([...forms.map(withoutSpace), ...written])].filter(Boolean);
}

/** Puts a mark in the place of each form that a text has, also where a program has broken its lines. */
export function markForms(text: string, forms: readonly string[], mark: string): string {
  const isNumber = (form: string) => shortNumber.test(withoutSpace(form));
  const numbers = forms.filter(isNumber);
  const others = forms.filter((form) => !isNumber(form));
  return numbers.reduce(
    (words, number) => {
      // Codes are shown as "123 456". Shorter ones would be found in two columns by chance.
      const isLong = number.length >= minPiece && !/\s/.test(number);
      const digits = isLong ? [...number].join("\\s*") : number.replace(/\s+/g, "\\s+");
      const alone = `(?<!\\d\\.?)${digits}(?!\\.?\\d)`;
      if (!new RegExp(alone).test(words)) return words;
      return words.replace(new RegExp(`${numberWithComma.source}|${alone}`, "gm"), (found) =>
        found.includes(",") ? found : mark,
      );
    },
    markLetters(text, others, mark),
  );
}

function markLetters(text: string, forms: readonly string[], mark: string): string {
  const letters = withoutSpace(text);
  const places = forms.flatMap((form) => placesOf(form, letters)).sort((a, b) => a.start - b.start);
  if (places.length === 0) return text;
  const indexes: number[] = [];
  for (let index = 0; index < text.length; index++) {
    if (/\S/.test(text.charAt(index))) indexes.push(index);
  }
  let marked = "";
  let end = 0;
  for (const place of places) {
    const start = indexes[place.start] ?? 0;
    const placeEnd = (indexes[place.end - 1] ?? 0) + 1;
    const found = text.slice(start, placeEnd);
    if (nameInWords.test(found) && !forms.includes(found)) continue;
    if (start >= end) marked += text.slice(end, start) + mark;
    end = Math.max(end, placeEnd);
  }
  return marked + text.slice(end);
}

/** Of a key of several lines each is a secret, but for those that stand in many a file. */
function isSecretLine(line: string): boolean {
  if (line.length < minPiece || heading.test(line)) return false;
  const [isPlain, name = "", word] = plainLine.exec(line) ?? [];
  return !isPlain || (word !== "" && nameOfSecret.test(name));
}

/** Three letters become four signs, so it looks different behind one letter, or two: as in "user:password". */
function base64Forms(value: string): string[] {
  return [0, 1, 2].flatMap((before) => {
    const bytes = Buffer.concat([Buffer.alloc(before), Buffer.from(value)]);
    const start = Math.ceil((before * 8) / 6);
    const end = Math.floor((bytes.length * 8) / 6);
    return [bytes.toString("base64"), bytes.toString("base64url")].map((text) =>
      text.slice(start, end),
    );
  });
}

function withoutSpace(text: string): string {
  return text.replace(/\s+/g, "");
}

function placesOf(form: string, letters: string): { start: number; end: number }[] {
  const places = [];
  for (let start = letters.indexOf(form); start >= 0; ) {
    const end = start + form.length;
    places.push({ start, end });
    start = letters.indexOf(form, end);
  }
  return places;
}
