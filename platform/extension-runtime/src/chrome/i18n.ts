/*
 * Looks up a text of an extension in its own messages, then among the predefined names, and fills
 * in the given values. Nothing is kept between calls.
 */
import type { ExtensionInfo, LocaleMessage } from "../protocol.ts";

/** Empty for a message that there is none of. */
export function localMessage(
  { messages, id, language }: Pick<ExtensionInfo, "messages" | "id" | "language">,
  name: string,
  values: unknown = [],
): string {
  const predefined: Record<string, LocaleMessage> = {
    "@@extension_id": { message: id },
    "@@ui_locale": { message: language.replace("-", "_") },
    "@@bidi_dir": { message: "ltr" },
    "@@bidi_reversed_dir": { message: "rtl" },
    "@@bidi_start_edge": { message: "left" },
    "@@bidi_end_edge": { message: "right" },
  };
  // Own messages are found by lower-cased name, so their keys must be lower case, while predefined
  // names must match exactly.
  const found = messages[name.toLowerCase()] ?? predefined[name];
  if (!found) return "";
  const given = [values].flat();
  const fill = (text: string) =>
    text.replace(/\$([1-9])/g, (_, number) => String(given[Number(number) - 1] ?? ""));
  const placeholders = new Map(
    Object.entries(found.placeholders ?? {}).map(([key, { content }]) => [
      key.toLowerCase(),
      content,
    ]),
  );
  // Named placeholders go first, since their content may itself hold a number: "Hi $NAME$" becomes
  // "Hi $1", then "Hi Ana". A name without a placeholder stays as written.
  return fill(
    found.message.replace(
      /\$([\w@]+)\$/g,
      (whole, key) => placeholders.get(key.toLowerCase()) ?? whole,
    ),
  ).replaceAll("$$", "$");
}
