import { t } from "@lingui/core/macro";
import { useState } from "react";
import type { ComputerLifecycleActions } from "#shared/runtime/computers/panel/actions/computer-lifecycle-actions.ts";
import { type PanelAction, PanelContentKey } from "#shared/types/overlay.ts";
import { OverlayModal } from "../../../components/overlay/overlay-modal.tsx";
import { runtime } from "../../../runtime.ts";

interface AddRemotePromptProps {
  lifecycle: ComputerLifecycleActions;
  onAdded(computerId: string): void;
  onClose(): void;
}

/** Asks for the name of another computer, and adds it. Its card then has the command that links it. */
export function AddRemotePrompt({ lifecycle, onAdded, onClose }: AddRemotePromptProps) {
  const [isAdding, setAdding] = useState(false);
  const add = async (label: string) => {
    setAdding(true);
    try {
      const added = await lifecycle.addRemoteComputer(label);
      if (!added?.computerId) throw new Error();
      runtime.toast.success(t`Computer added — copy the install command from the card`);
      onAdded(added.computerId);
      onClose();
    } catch (error) {
      const reason = error instanceof Error && error.message;
      runtime.toast.error(reason || t`Failed to add computer`);
      setAdding(false);
    }
  };
  const onAction = (action: PanelAction) => {
    if (action.type === "submit") void add(String(action.label));
    else onClose();
  };
  return (
    <OverlayModal
      open
      contentKey={PanelContentKey.AddRemoteComputer}
      contentProps={{ adding: isAdding }}
      maxWidth={460}
      locked={isAdding}
      onAction={onAction}
      onOpenChange={onClose}
    />
  );
}
