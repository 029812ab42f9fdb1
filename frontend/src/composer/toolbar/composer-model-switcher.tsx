/*
 * Connects the toolbar's model button and its menu to the shared model preferences. The shown
 * model comes from the prop or the user's default; a choice is written to the preferences and then
 * reported to the caller. The menu also opens on window events, which every mounted switcher
 * hears, so each first works out whether it is the one to answer.
 */
import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import { useContext, useEffect, useRef } from "react";
import { shortModelLabel } from "#shared/runtime/conversation/models/model-ids.ts";
import { failureText } from "#shared/runtime/ground/api/failure-text.ts";
import { ModelMenu, type ModelMenuHandle } from "../../components/model-picker/model-menu.tsx";
import { buildModelMenuRows, type ModelChoice } from "../../components/model-picker/model-rows.ts";
import { runtime } from "../../runtime.ts";
import { openEffortSwitcherEvent, openModelSwitcherEvent } from "../composer-scope.ts";
import { CompactToolbar } from "./compact-toolbar.ts";
import { SwitcherCaret, ToolbarSwitcherTrigger } from "./toolbar-switcher-trigger.tsx";

/**
 * Both events open the same menu.
 */
const openEvents = [openModelSwitcherEvent, openEffortSwitcherEvent];

interface ComposerModelSwitcherProps {
  /** Empty for the user's default. */
  modelId: string;
  /** New conversations begin with the model that is chosen here. */
  setsDefault: boolean;
  onChange(modelId: string): void;
}

/** Shows and changes the model, the effort and the cost tier of the next message. */
export const ComposerModelSwitcher = observer(function ComposerModelSwitcher({
  modelId,
  setsDefault,
  onChange,
}: ComposerModelSwitcherProps) {
  const preferences = runtime.modelPreferences;
  const isCompact = useContext(CompactToolbar);
  const menu = useRef<ModelMenuHandle>(null);
  const button = useRef<HTMLButtonElement>(null);
  const currentId = modelId || preferences.getDefaultModelId();
  const entry = preferences.modelForId(currentId);
  // The short label needs a known model, so a compact toolbar falls back to the full label while
  // the id has no entry.
  const label =
    isCompact && entry ? shortModelLabel(entry) : preferences.composerTriggerLabel(modelId);

  useEffect(() => {
    const open = () => {
      // The order matters: asking for authentication first would let switchers that are not meant
      // prompt for it too.
      if (answersKeys(button.current) && preferences.requirePickerAuth()) menu.current?.open();
    };
    for (const type of openEvents) window.addEventListener(type, open);
    return () => {
      for (const type of openEvents) window.removeEventListener(type, open);
    };
  }, []);

  // Effort and cost tier are stored under the chosen model's id, and only when the choice carries
  // them. The caller is told last, when the preferences already hold the new values.
  const choose = (chosenId: string, { effort, costTier }: ModelChoice) => {
    if (effort) preferences.setEffortFor(chosenId, effort);
    if (costTier) preferences.setCostTierFor(chosenId, costTier);
    if (setsDefault) preferences.persistDefaultModelId(chosenId);
    onChange(chosenId);
  };

  return (
    <ModelMenu
      ref={menu}
      rows={buildModelMenuRows(preferences.options?.found ?? [], preferences)}
      selectedModelId={entry?.id ?? currentId}
      pickerEffort={preferences.effortFor(currentId)}
      pickerCostTier={preferences.costTierFor(currentId)}
      searchPlaceholder={t`Select model to use...`}
      tooltipContent={t`Switch model`}
      tooltipShortcut="mod+shift+m"
      onSelect={choose}
      onOpenChange={(open) => open && prepareList()}
      trigger={({ open }) => (
        <ToolbarSwitcherTrigger
          ref={button}
          open={open}
          data-model-switcher
          onClick={(event) => preferences.requirePickerAuth() || event.preventDefault()}
        >
          <span>{label}</span>
          {!isCompact && <SwitcherCaret />}
        </ToolbarSwitcherTrigger>
      )}
    />
  );
});

/**
 * Runs on each opening without delaying it; a failed load of the options shows as a toast.
 */
function prepareList() {
  const { modelPreferences, toast } = runtime;
  modelPreferences.loadOptions().catch((error) => toast.error(failureText(error)));
  void modelPreferences.refreshModelCatalog();
}

/** Of several switchers in view, the one nearest to the keyboard answers; without that, the last. */
function answersKeys(button: HTMLElement | null): boolean {
  // Climbs from the focused element to the first ancestor with a visible switcher inside. With the
  // focus in one composer's text, that is usually an element around this composer alone. With the
  // focus on the body, all visible switchers are found at once, and the last in document order
  // wins.
  for (let around = document.activeElement; around; around = around.parentElement) {
    // Hidden switchers are left out, or one of them could win and no visible menu would open.
    const shown = [...around.querySelectorAll("[data-model-switcher]")].filter((switcher) =>
      switcher.checkVisibility({ visibilityProperty: true }),
    );
    if (shown.length > 0) return shown.at(-1) === button;
  }
  return false;
}
