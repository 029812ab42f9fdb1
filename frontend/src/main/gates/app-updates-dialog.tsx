/*
 * Shows the updates card in a narrow glass dialog on the updates layer; the header and the modal
 * share one `onClose`, and whether the dialog is mounted is left to its owner.
 */
import { t } from "@lingui/core/macro";
import { Modal } from "../../components/modal/modal.tsx";
import { ModalBody, ModalHeader } from "../../components/modal/modal-header.tsx";
import { documentLayers } from "../../components/tokens/layers.ts";
import { UpdatesStatusCard } from "../settings/updates/updates-status-card.tsx";

export function AppUpdatesDialog({ onClose }: { onClose(): void }) {
  return (
    <Modal onClose={onClose} maxWidth={420} surface="glass" zIndex={documentLayers.updatesDialog}>
      <ModalHeader title={t`App updates`} onClose={onClose} />
      <ModalBody>
        <UpdatesStatusCard />
      </ModalBody>
    </Modal>
  );
}
