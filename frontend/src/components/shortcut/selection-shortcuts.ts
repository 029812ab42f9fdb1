import { t } from "@lingui/core/macro";
import type { DependencyList } from "react";
import type {
  ClickModifiers,
  SelectionModel,
} from "#shared/runtime/ground/stores/selection-model.ts";
import { useShortcuts } from "./use-shortcut.ts";

interface SelectionShortcuts {
  selection: SelectionModel;
  getVisibleIds: () => readonly string[];
  scope?: string;
  enabled?: boolean;
  dependencies?: DependencyList;
}

/** Selects all rows of a list, or none, by its keys. */
export function useSelectionShortcuts({
  selection,
  getVisibleIds,
  scope,
  enabled = true,
  dependencies = [],
}: SelectionShortcuts) {
  const selectAll = () => {
    const ids = enabled ? getVisibleIds() : [];
    if (ids.length === 0) return false;
    selection.selectMultiple(ids);
    return true;
  };
  const clear = () => {
    if (!enabled || !selection.hasSelection) return false;
    selection.clear();
    return true;
  };
  useShortcuts(
    {
      "mod+a": { handler: selectAll, name: t`Select all` },
      Escape: { handler: clear, name: t`Clear selection` },
    },
    { scope },
    [enabled, selection, getVisibleIds, scope, ...dependencies],
  );
}

/** Applies a click on a row to the selection; a list of checkboxes toggles by a plain click. */
export function routeSelectionClick(
  selection: SelectionModel,
  id: string,
  click: ClickModifiers,
  { plainClickBehavior = "replace" }: { plainClickBehavior?: "replace" | "toggle" } = {},
) {
  const isPlain = !click.shiftKey && !click.metaKey && !click.ctrlKey;
  if (isPlain && plainClickBehavior === "toggle") selection.toggle(id);
  else selection.handleClick(id, click);
}
