/*
 * Shows a spinner and a text, with the role `status` so that screen readers announce it.
 */
import { t } from "@lingui/core/macro";
import { SpinnerRing } from "../components/spinner/spinner-ring.tsx";
import { TreeLoadingState } from "../components/tree/tree-panel.tsx";

export function LoadingFiles() {
  return (
    <TreeLoadingState role="status">
      <SpinnerRing size={14} />
      {t`Loading…`}
    </TreeLoadingState>
  );
}
