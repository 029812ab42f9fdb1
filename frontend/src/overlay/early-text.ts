import { useLayoutEffect, useRef } from "react";
import { textFields } from "#shared/runtime/ground/page/text-fields.ts";
import { type PanelSpec, takesKeyboard } from "#shared/types/overlay.ts";
import { useEarlyKeys } from "../components/overlay/use-early-keys.ts";

/** A menu has a use of its own for letters. */
export function takesText(spec: PanelSpec): boolean {
  return takesKeyboard(spec) && (spec.kind === "modal" || spec.kind === "popover");
}

/**
 * Stands in for a dialog or popover whose code is on its way. What is typed meanwhile goes into the field that it
 * opens with, or from a popover without one to the message box, as all letters do there.
 */
export function EarlyText() {
  const text = useRef("");
  useEarlyKeys(
    () => text.current,
    (typed) => {
      text.current = typed;
    },
  );

  useLayoutEffect(() => {
    const isInField = () => document.activeElement?.matches(textFields);
    const handOver = () => {
      const key = text.current[0];
      const panel = document.activeElement?.closest("[role=dialog]");
      if (!key || !panel) return;
      // The page gives the message box the keyboard at a letter that nothing else takes.
      if (!isInField()) panel.dispatchEvent(new KeyboardEvent("keydown", { key, bubbles: true }));
      // As if it were typed, so that the field's owner hears of it.
      if (isInField()) document.execCommand("insertText", false, text.current);
    };
    // The dialog comes as this goes, and has the keyboard right after.
    return () => queueMicrotask(handOver);
  }, []);
  return null;
}
