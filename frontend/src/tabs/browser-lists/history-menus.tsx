/*
 * Builds the entries of a history row's menu, and the menu that clears a part of the history.
 * Picking a range there deletes nothing yet: it puts the range's key into state, which mounts a
 * prompt that names the range. Confirming runs the caller's onClear, and the prompt closes once
 * that promise resolves. When it rejects, the prompt shows the reason and can be confirmed again.
 */
import { t } from "@lingui/core/macro";
import { CaretDownIcon } from "@phosphor-icons/react/CaretDown";
import { useState } from "react";
import { translate } from "#shared/locale/i18n.ts";
import type { HistoryAction } from "#shared/runtime/browser/history/browser-history-store.ts";
import {
  HISTORY_CLEAR_RANGES,
  type HistoryRange,
} from "#shared/runtime/browser/history/history-ranges.ts";
import { failureText } from "#shared/runtime/ground/api/failure-text.ts";
import { OutlineButton } from "../../components/button/button.tsx";
import {
  BrowserDropdownMenu,
  BrowserDropdownMenuContent,
  BrowserDropdownMenuTrigger,
} from "../../components/menu/browser-dropdown-menu.tsx";
import { BrowserMenuItem, BrowserMenuSeparator } from "../../components/menu/menu-elements.tsx";
import { ConfirmPrompt } from "../../components/overlay/confirm-prompt.tsx";

/** The entries of a visited page's menu. */
export function visitedPageItems(act: (action: HistoryAction) => void) {
  return (
    <>
      <BrowserMenuItem onSelect={() => act("open-new-tab")}>{t`Open in new tab`}</BrowserMenuItem>
      <BrowserMenuItem onSelect={() => act("copy-url")}>{t`Copy URL`}</BrowserMenuItem>
      <BrowserMenuSeparator />
      <BrowserMenuItem onSelect={() => act("remove")}>{t`Remove from history`}</BrowserMenuItem>
    </>
  );
}

interface ClearHistoryProps {
  /**
   * Has to reject when clearing fails, since a resolved promise closes the prompt as a success.
   */
  onClear(range: HistoryRange): Promise<void>;
}

/** Offers the parts of the history that can be cleared, and asks before it clears one. */
export function ClearHistoryMenu({ onClear }: ClearHistoryProps) {
  // Null while no prompt is shown. Closing sets it back to null and unmounts the prompt, so the
  // next one starts without an old failure or loading state.
  const [asked, setAsked] = useState<HistoryRange | null>(null);
  return (
    <>
      <BrowserDropdownMenu align="start" width={180}>
        <BrowserDropdownMenuTrigger>
          <OutlineButton right={<CaretDownIcon size={12} />}>
            {t`Clear browsing data`}
          </OutlineButton>
        </BrowserDropdownMenuTrigger>
        <BrowserDropdownMenuContent>
          {HISTORY_CLEAR_RANGES.map(({ key, label }) => (
            <BrowserMenuItem key={key} onSelect={() => setAsked(key)}>
              {translate(label)}
            </BrowserMenuItem>
          ))}
        </BrowserDropdownMenuContent>
      </BrowserDropdownMenu>
      {asked && <ClearPrompt range={asked} onClear={onClear} onClose={() => setAsked(null)} />}
    </>
  );
}

interface ClearPromptProps extends ClearHistoryProps {
  range: HistoryRange;
  onClose(): void;
}

/** Stays open after a failure, to be tried again. */
function ClearPrompt({ range, onClear, onClose }: ClearPromptProps) {
  const [isClearing, setClearing] = useState(false);
  const [failure, setFailure] = useState<string>();
  // The prompt gets just the key, so the label is looked up again in the list that filled the
  // menu. A key that is not in the list gives an empty name instead of an error.
  const label = HISTORY_CLEAR_RANGES.find(({ key }) => key === range)?.label;
  const clearLabel = label ? translate(label) : "";
  const clear = async () => {
    setClearing(true);
    try {
      await onClear(range);
      // The loading state is not reset on this path, because closing unmounts the prompt.
      onClose();
    } catch (error) {
      setFailure(failureText(error));
      // Ends the loading state so that the button can be used for another try.
      setClearing(false);
    }
  };
  return (
    <ConfirmPrompt
      danger
      loading={isClearing}
      failure={failure}
      title={t`Clear browsing history`}
      description={t`Delete all browsing history from "${clearLabel}"? This cannot be undone.`}
      confirmLabel={t`Clear history`}
      onConfirm={() => void clear()}
      onCancel={onClose}
    />
  );
}
