import { parseTimeField } from "#shared/runtime/control/automations/build-cron.ts";

export interface TypedTime {
  /** Such as "09:30". */
  text: string;
  caret: number;
}

/**
 * Puts a digit over the one at the caret, as in a clock: the text is a whole time after each key. At the end it goes
 * on from the start. Null where no time has that digit.
 */
export function typeOverTime({ text, caret }: TypedTime, digit: string): TypedTime | null {
  const place = caret === 2 ? 3 : caret % 5;
  const isFirstOfTwo = place % 3 === 0;
  // "2" over "19" begins an hour in the twenties, and "7" is a whole one.
  const typed = isFirstOfTwo ? [digit, `${digit}0`, `0${digit}`] : [digit];
  for (const digits of typed) {
    const next = text.slice(0, place) + digits + text.slice(place + digits.length);
    const isBegun = digits !== `0${digit}`;
    const end = place + (isBegun ? 1 : 2);
    if (parseTimeField(next)) return { text: next, caret: end === 2 ? 3 : end };
  }
  return null;
}
