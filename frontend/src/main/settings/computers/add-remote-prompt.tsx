import { t } from "@lingui/core/macro";
import type { ComputerLifecycleActions } from "#shared/runtime/computers/panel/actions/computer-lifecycle-actions.ts";
import { type PanelAction, PanelContentKey } from "#shared/types/overlay.ts";
import { useAsyncAction } from "../../../components/async/use-async-action.ts";
import { OverlayModal } from "../../../components/overlay/overlay-modal.tsx";
import { runtime } from "../../../runtime.ts";

interface AddRemotePromptProps {
  lifecycle: ComputerLifecycleActions;
  onAdded(computerId: string): void;
  onClose(): void;
}

/**
 * Asks for the name of another computer, and adds it; its card then has the command that links it. Stays open with the
 * reason when the service refuses.
 */
export function AddRemotePrompt({ lifecycle, onAdded, onClose }: AddRemotePromptProps) {
  const { isRunning: isAdding, error, run } = useAsyncAction(t`Failed to add computer`);
  const add = async (label: string) => {
    const computerId = await run(async () => {
      const added = await lifecycle.addRemoteComputer(label);
      if (!added?.computerId) throw new Error();
      return added.computerId;
    });
    if (!computerId) return void runtime.toast.error(t`Failed to add computer`);
    runtime.toast.success(t`Computer added — copy the install command from the card`);
    onAdded(computerId);
    onClose();
  };
  const onAction = (action: PanelAction) => {
    if (action.type === "submit") void add(String(action.label));
    else onClose();
  };
  return (
    <OverlayModal
      open
      contentKey={PanelContentKey.AddRemoteComputer}
      contentProps={{ adding: isAdding, error }}
      maxWidth={460}
      locked={isAdding}
      onAction={onAction}
      onOpenChange={onClose}
    />
  );
}
