/*
 * Registers the window's keyboard shortcuts for composers. The "Add" keys and the model and effort
 * keys change nothing themselves: they dispatch a window event that listening components pick up.
 * Mode cycling instead acts directly on the store passed in, which needs the box to hold the
 * focus.
 */
import { t } from "@lingui/core/macro";
import type { RefObject } from "react";
import type { ComposerInput } from "#shared/runtime/composer/composer-input.ts";
import { useShortcuts } from "../../components/shortcut/use-shortcut.ts";
import { COMPOSER_SCOPE, OPEN_COMPOSER_ADD_EVENT } from "../composer-scope.ts";
import {
  OPEN_EFFORT_SWITCHER_EVENT,
  OPEN_MODEL_SWITCHER_EVENT,
} from "../toolbar/composer-model-switcher.tsx";

/**
 * The label and the event are fixed here, while a new Event is built on each press.
 */
const announce = (name: string, event: string) => ({
  name,
  handler: () => void window.dispatchEvent(new Event(event)),
});

/** The window's keys that reach a composer. The first composer that is asked announces for all. */
export function useComposerShortcuts(box: RefObject<HTMLElement | null>, store: ComposerInput) {
  const add = announce(t`Add`, OPEN_COMPOSER_ADD_EVENT);
  // Checks this composer's own box, so a press leaves the stores of other composers alone.
  const cycleMode = () => Boolean(box.current?.matches(":focus-within")) && store.cycleMode();
  useShortcuts(
    {
      "mod+@": add,
      "mod+shift+@": add,
      "mod+shift+2": add,
      "mod+period": { name: t`Cycle thread mode`, handler: cycleMode },
    },
    { scope: COMPOSER_SCOPE, priority: 2000, global: true },
    [store],
  );
  useShortcuts(
    {
      "mod+shift+m": announce(t`Switch model`, OPEN_MODEL_SWITCHER_EVENT),
      "mod+shift+e": announce(t`Thinking effort`, OPEN_EFFORT_SWITCHER_EVENT),
    },
    { global: true },
  );
}
