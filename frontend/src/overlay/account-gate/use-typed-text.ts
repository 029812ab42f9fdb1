import { useState } from "react";

/**
 * The text of a field whose value its opener keeps. Keys come faster than the way there and back, so
 * what is typed shows at once, and only a value that is no echo of it takes its place.
 */
export function useTypedText(given: string, send: (text: string) => void) {
  const [field, setField] = useState({ given, text: given, awaited: [] as string[] });

  if (given !== field.given) {
    const echo = field.awaited.indexOf(given);
    setField(
      echo === -1
        ? { given, text: given, awaited: [] }
        : { given, text: field.text, awaited: field.awaited.slice(echo + 1) },
    );
  }

  const type = (text: string) => {
    // The opener would not answer a text that it has already.
    if (text === field.text) return;
    setField((before) => ({ ...before, text, awaited: [...before.awaited, text] }));
    send(text);
  };
  return [field.text, type] as const;
}
