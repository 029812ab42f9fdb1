import type { CatalogType, ExtractedCatalogType, MessageType } from "@lingui/conf";

/** What the po format keeps for translators. */
interface TranslatorNotes {
  flags?: string[];
  translatorComments?: string[];
}

/** More places would change the catalogues with each use of "Cancel". */
const maxPlaces = 3;
/** So alike are two texts of one file when one of them replaced the other, */
const likenessInPlace = 0.5;
/** and so alike in different files. */
const likenessAnywhere = 0.8;

const oldTextMark = "Before: ";

/** Whether the translation belongs to what the text was before it was reworded. */
export function isMarked(message: MessageType): boolean {
  return notesOf(message).flags?.includes("fuzzy") ?? false;
}

/** Whether the page has the translation. Otherwise it shows English. */
export function isShown(message: MessageType): boolean {
  return message.translation !== "" && !message.obsolete && !isMarked(message);
}

export function oldTextOf(message: MessageType): string | undefined {
  const comment = notesOf(message).translatorComments?.find((text) => text.startsWith(oldTextMark));
  return comment?.slice(oldTextMark.length);
}

/**
 * The texts of the code with the translations of a catalogue, ordered by file. A text that the code no longer has
 * leaves its translation to the one that replaced it.
 */
export function mergeCatalog(texts: ExtractedCatalogType, old: CatalogType): CatalogType {
  const merged: CatalogType = {};
  for (const [id, text] of Object.entries(texts)) {
    const { translation = "", extra } = old[id] ?? {};
    const places = [...new Set(text.origin?.map(([file]) => file))].sort();
    const origin = places.slice(0, maxPlaces).map((file): [string] => [file]);
    merged[id] = { ...text, origin, translation, extra };
    if (!isMarked(merged[id])) noteOldText(merged[id], undefined);
  }
  const vanished = Object.entries(old).filter(([id, text]) => !(id in texts) && text.translation);
  const untranslated = Object.values(merged).filter(({ translation }) => !translation);
  for (const [before, after] of replacements(
    vanished.map(([, text]) => text),
    untranslated,
  )) {
    after.translation = before.translation;
    // A text that was put back has its own translation again.
    noteOldText(after, isPutBack(before, after) ? undefined : translatedText(before));
  }
  const key = ({ origin, message, context }: MessageType) =>
    [origin?.[0]?.[0], message, context].join("\n");
  const byPlace = Object.entries(merged).map(([id, text]) => ({ id, text, key: key(text) }));
  byPlace.sort((a, b) => (a.key < b.key ? -1 : 1));
  return Object.fromEntries(byPlace.map(({ id, text }) => [id, text]));
}

/** The text that the translation belongs to, in one line. */
function translatedText(message: MessageType): string {
  return (isMarked(message) && oldTextOf(message)) || inOneLine(message);
}

function isPutBack(before: MessageType, after: MessageType): boolean {
  return before.context === after.context && translatedText(before) === inOneLine(after);
}

const inOneLine = ({ message = "" }: MessageType) => message.replaceAll("\n", "\\n");

/** Marks a message whose translation belongs to another text, or takes the mark away. */
function noteOldText(message: MessageType, oldText: string | undefined) {
  const { flags = [], translatorComments = [] } = notesOf(message);
  const comments = translatorComments.filter((text) => !text.startsWith(oldTextMark));
  const isOld = oldText !== undefined;
  message.extra = {
    flags: [...flags.filter((flag) => flag !== "fuzzy"), ...(isOld ? ["fuzzy"] : [])],
    translatorComments: isOld ? [...comments, `${oldTextMark}${oldText}`] : comments,
  };
}

function notesOf(message: MessageType): TranslatorNotes {
  return message.extra ?? {};
}

/** Pairs vanished texts with those that most likely replaced them, the likest first. */
function replacements(vanished: MessageType[], candidates: MessageType[]) {
  const letters = new Map([...vanished, ...candidates].map((text) => [text, letterPairs(text)]));
  const pairs = vanished.flatMap((before) =>
    candidates.flatMap((after) => {
      const isSameFile = after.origin?.some(([file]) =>
        before.origin?.some(([old]) => old === file),
      );
      const likeness = isPutBack(before, after)
        ? 1
        : share(letters.get(before), letters.get(after));
      const isLike = likeness >= (isSameFile ? likenessInPlace : likenessAnywhere);
      return isLike ? [{ before, after, likeness }] : [];
    }),
  );
  pairs.sort((a, b) => b.likeness - a.likeness);
  const taken = new Set<MessageType>();
  const found: [before: MessageType, after: MessageType][] = [];
  for (const { before, after } of pairs) {
    if (taken.has(before) || taken.has(after)) continue;
    taken.add(before).add(after);
    found.push([before, after]);
  }
  return found;
}

function letterPairs({ message = "" }: MessageType): Set<string> {
  const text = ` ${message.toLowerCase()} `;
  return new Set(Array.from({ length: text.length - 1 }, (_, at) => text.slice(at, at + 2)));
}

/** From 0, nothing in common, to 1. */
function share(first = new Set<string>(), second = new Set<string>()): number {
  const common = [...first].filter((pair) => second.has(pair)).length;
  return (2 * common) / (first.size + second.size);
}
