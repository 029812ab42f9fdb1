import { type MouseEvent, useEffect, useRef } from "react";
import type { OpenApp } from "#shared/runtime/apps/app-tab/open-app.ts";
import { isFocusNowhere } from "#shared/runtime/ground/page/focus.ts";
import { isPressedByKey } from "../../components/pressed-by-key.ts";

/**
 * Each step on an app's way to its users has a button of its own, and the last one goes. Whoever has
 * pressed that by a key goes on at the next. For the element around these buttons.
 */
export function useNextStepFocus({ draft }: OpenApp) {
  const ref = useRef<HTMLDivElement>(null);
  const isByKey = useRef(false);
  const { bar, isWorking } = draft;
  const step = bar?.action.id;
  // biome-ignore lint/correctness/useExhaustiveDependencies: both change which button can be pressed
  useEffect(() => {
    if (!isByKey.current || !ref.current) return;
    const focused = document.activeElement;
    if (isFocusNowhere()) {
      ref.current.querySelector<HTMLElement>("[data-next-step=true]:enabled")?.focus();
    } else if (!focused?.closest("[role=dialog]")) {
      isByKey.current = ref.current.contains(focused);
    }
  }, [step, isWorking]);
  return {
    ref,
    onClickCapture(event: MouseEvent) {
      isByKey.current = isPressedByKey(event);
    },
  };
}
