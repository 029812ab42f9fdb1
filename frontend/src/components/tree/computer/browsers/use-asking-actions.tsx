import { useState } from "react";
import type { BrowserMenuAction } from "#shared/runtime/computers/browsers/browser-menus.ts";
import { ConfirmPrompt } from "../../../overlay/confirm-prompt.tsx";

/** Has the question of an action asked before it is done. It is to be drawn beside the row. */
export function useAskingActions(actions: BrowserMenuAction[]) {
  const [asked, setAsked] = useState<BrowserMenuAction | null>(null);
  const asking = (action: BrowserMenuAction): BrowserMenuAction =>
    action.confirm ? { ...action, onSelect: () => setAsked(action) } : action;
  const question = asked?.confirm && (
    <ConfirmPrompt
      title={asked.confirm.title}
      description={asked.confirm.message}
      confirmLabel={asked.confirm.confirmLabel}
      danger={asked.danger}
      onConfirm={() => {
        setAsked(null);
        asked.onSelect();
      }}
      onCancel={() => setAsked(null)}
    />
  );
  return { actions: actions.map(asking), question };
}
