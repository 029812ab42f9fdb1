import { type FocusEvent, useRef } from "react";
import { passFocusOn } from "#shared/runtime/ground/page/focus.ts";

/**
 * For the element around buttons of which one may go while a dialog that it has opened is shown. Whoever had the
 * keyboard there gets it at the first button that stands there then.
 */
export function useFocusSuccessor() {
  const ref = useRef<HTMLDivElement>(null);
  return {
    ref,
    onFocusCapture({ target }: FocusEvent) {
      passFocusOn(target, () =>
        ref.current?.querySelector<HTMLElement>("button:enabled")?.focus({ preventScroll: true }),
      );
    },
  };
}
