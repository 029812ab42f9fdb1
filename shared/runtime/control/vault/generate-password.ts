const characterSets = {
  uppercase: "ABCDEFGHIJKLMNOPQRSTUVWXYZ",
  lowercase: "abcdefghijklmnopqrstuvwxyz",
  digits: "0123456789",
  symbols: "!@#$%^&*()-_=+[]{}|;:,.<>?",
};

type CharacterSet = keyof typeof characterSets;

/** Sites differ in what they accept: false leaves a set out, and a text takes its place. */
type PasswordOptions = Partial<Record<CharacterSet, boolean | string>> & { length?: number };

/** Has at least one character of each set, since many sites ask for that. */
export function generatePassword({ length = 20, ...chosen }: PasswordOptions = {}): string {
  const sets = (Object.keys(characterSets) as CharacterSet[])
    .map((name) => {
      const set = chosen[name] ?? true;
      return set === true ? characterSets[name] : set || "";
    })
    .filter(Boolean);
  const all = sets.join("");
  return Array.from({ length }, (_, index) => oneOf(sets[index] ?? all))
    .map((character) => ({ character, place: randomNumber() }))
    .sort((one, other) => one.place - other.place)
    .map(({ character }) => character)
    .join("");
}

function oneOf(characters: string): string | undefined {
  // The last numbers would make the first characters a little more likely.
  const end = 2 ** 32 - (2 ** 32 % characters.length);
  let number = randomNumber();
  while (number >= end) number = randomNumber();
  return characters[number % characters.length];
}

function randomNumber(): number {
  return crypto.getRandomValues(new Uint32Array(1))[0] ?? 0;
}
