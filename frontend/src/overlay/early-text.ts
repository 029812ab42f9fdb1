import { useLayoutEffect, useRef } from "react";
import { textFields } from "../components/field/text-fields.ts";
import { useEarlyKeys } from "../components/overlay/use-early-keys.ts";

/** Stands in for a dialog whose code is on its way. What is typed meanwhile goes into the field that it opens with. */
export function EarlyText() {
  const text = useRef("");
  useEarlyKeys(
    () => text.current,
    (typed) => {
      text.current = typed;
    },
  );

  useLayoutEffect(() => {
    const handOver = () => {
      const hasField = document.activeElement?.matches(`[role=dialog] :is(${textFields})`);
      // As if it were typed, so that the field's owner hears of it.
      if (text.current && hasField) document.execCommand("insertText", false, text.current);
    };
    // The dialog comes as this goes, and has the keyboard right after.
    return () => queueMicrotask(handOver);
  }, []);
  return null;
}
