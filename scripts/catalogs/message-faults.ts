import type { CatalogType } from "@lingui/conf";
import {
  type CompiledIcuChoices,
  type CompiledMessage,
  compileMessageOrThrow,
} from "@lingui/message-utils/compileMessage";
import { isShown } from "./merge-catalog.ts";

type Forms = Record<string, CompiledMessage>;

/** The placeholders and tags of a message: those of any of its forms, and those of all of them. */
interface Parts {
  any: Set<string>;
  all: Set<string>;
}

/**
 * The forms repeat after a hundred. French, Spanish, Italian and Portuguese have one more for whole millions, where
 * "other" does.
 */
const wholeNumbers = Array.from({ length: 101 }, (_, number) => number);

/** The broken translations of a catalogue, a line for each. */
export function catalogFaults(locale: string, catalog: CatalogType): string[] {
  return Object.values(catalog).flatMap((entry) => {
    if (!isShown(entry)) return [];
    const { message = "", translation } = entry;
    const faults = messageFaults(locale, message, translation);
    return faults.map((fault) => `${locale}: ${JSON.stringify(message)} ${fault}`);
  });
}

/** Why a translation cannot be shown as it stands. */
export function messageFaults(locale: string, english: string, translation: string): string[] {
  const faults =
    ends(english) === ends(translation) ? [] : ["has other blanks or line breaks at an end"];
  // Most texts are plain, and need no parser.
  if (!/[{<]/.test(english + translation)) return faults;
  const source = compileMessageOrThrow(english);
  let message: CompiledMessage;
  try {
    message = compileMessageOrThrow(translation);
  } catch (error) {
    const [reason] = (error as Error).message.split(/ at line|\n/, 1);
    return [...faults, `cannot be read: ${reason}`];
  }
  const wanted = partsOf(source);
  const found = partsOf(message);
  for (const part of wanted.any) {
    if ((wanted.all.has(part) ? found.all : found.any).has(part)) continue;
    const isQuoted = !found.any.has(part) && translation.includes(part);
    faults.push(`lacks ${part}${isQuoted ? ": ' before a brace quotes it, write ’" : ""}`);
  }
  for (const part of found.any) if (!wanted.any.has(part)) faults.push(`has an unknown ${part}`);
  const missing = missingForms(locale, message, source);
  if (missing.size) faults.push(`lacks the plural form ${[...missing].join(", ")}`);
  return faults;
}

function partsOf(message: CompiledMessage): Parts {
  const parts: Parts = { any: new Set(), all: new Set() };
  const add = (part: string) => {
    parts.any.add(part);
    parts.all.add(part);
  };
  for (const token of message) {
    if (typeof token === "string") {
      for (const [tag] of token.matchAll(/<\/?\w+\/?>/g)) add(tag);
      continue;
    }
    add(`{${token[0]}}`);
    const forms = Object.values(formsOf(token)).map(partsOf);
    for (const part of forms.flatMap(({ any }) => [...any])) {
      parts.any.add(part);
      if (forms.every(({ all }) => all.has(part))) parts.all.add(part);
    }
  }
  return parts;
}

function missingForms(locale: string, message: CompiledMessage, source: CompiledMessage) {
  const rules = new Intl.PluralRules(locale);
  // With "other" alone, English has a number written as the language does.
  const uncounted = new Set(
    pluralsOf(source).flatMap(([name, forms]) => (Object.keys(forms).length > 1 ? [] : [name])),
  );
  const missing = new Set<string>();
  for (const [name, forms] of pluralsOf(message)) {
    const counted = uncounted.has(name) ? [] : wholeNumbers.filter((number) => !(number in forms));
    // Where a number is none, "other" is shown in every language.
    for (const form of [...counted.map((number) => rules.select(number)), "other"]) {
      if (!(form in forms)) missing.add(form);
    }
  }
  return missing;
}

function pluralsOf(message: CompiledMessage): [name: string, Forms][] {
  return message.flatMap((token) => {
    const forms = formsOf(token);
    const inner = Object.values(forms).flatMap(pluralsOf);
    return token[1] === "plural" ? [[token[0] as string, forms], ...inner] : inner;
  });
}

/** What a plural or a choice says in each case. */
function formsOf(token: CompiledMessage[number]): Forms {
  const [, type, choices] = token;
  if (typeof token === "string" || !/^(plural|select)/.test(`${type}`)) return {};
  const { offset, ...forms } = choices as CompiledIcuChoices;
  return forms as Forms;
}

function ends(text: string): string {
  return text.replace(/\S(.*\S)?/s, "…");
}
