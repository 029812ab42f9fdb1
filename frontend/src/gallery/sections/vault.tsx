/*
 * Opens four vault dialogs and a field editor with sample data. Each VaultDialog keeps its own
 * state and takes the actions of its content through one handler, which writes them to the gallery
 * and answers a submission after a short delay. The editor works on a single draft, created once
 * from the stored login, and the Read button writes what the draft holds at that moment.
 */
import { useState } from "react";
import { SecretFieldsDraft } from "#shared/runtime/control/vault/secret-fields-draft.ts";
import { secretTemplates } from "#shared/runtime/control/vault/secret-kinds.ts";
import { type PanelAction, PanelContentKey } from "#shared/types/overlay.ts";
import { Button } from "../../components/button/button.tsx";
import { ConfirmPrompt } from "../../components/overlay/confirm-prompt.tsx";
import { OverlayModal } from "../../components/overlay/overlay-modal.tsx";
import { SecretFieldsEditor } from "../../components/secret-fields/secret-fields-editor.tsx";
import { gallery } from "../gallery-state.ts";
import { vaultPlaces } from "../panel-samples/vault-panels.ts";
import { type GallerySection, Sample } from "../section.tsx";

/**
 * Each field names the record that holds its value: url is in the metadata, the other three are in
 * the payload, so a key has to exist under its source. The token spans two lines, to try such a
 * value in the editor. The const assertion keeps the sources and types as literals instead of
 * plain strings.
 */
const storedLogin = {
  payload: { username: "ada", password: "correct horse", token: "line one\nline two" },
  metadata: { url: "https://example.com" },
  fields: [
    { key: "url", source: "metadata", type: "url" },
    { key: "username", source: "payload", type: "username" },
    { key: "password", source: "payload", type: "password" },
    { key: "token", source: "payload", type: "secret" },
  ],
} as const;

function Vault() {
  const [draft] = useState(() => new SecretFieldsDraft("login", storedLogin));
  return (
    <>
      <Sample name="Dialogs">
        <VaultDialog
          label="New secret"
          contentKey={PanelContentKey.VaultAddSecret}
          maxWidth={480}
          stageHeight={640}
          contentProps={{ ...vaultPlaces, templates: secretTemplates() }}
        />
        <VaultDialog
          label="Move"
          contentKey={PanelContentKey.VaultMoveSecret}
          maxWidth={420}
          contentProps={{
            ...vaultPlaces,
            secretName: "Database",
            currentCollectionId: "shop",
            currentEnvironmentId: "dev",
          }}
        />
        <VaultDialog
          label="New collection"
          contentKey={PanelContentKey.VaultCollection}
          maxWidth={380}
          contentProps={{ mode: "create" }}
        />
        <VaultDialog
          label="Edit environment"
          contentKey={PanelContentKey.VaultEnvironment}
          maxWidth={380}
          contentProps={{ mode: "edit", initial: vaultPlaces.environments[0] }}
        />
      </Sample>
      <Sample name="SecretFieldsEditor">
        <div style={{ width: 420 }}>
          <SecretFieldsEditor draft={draft} />
        </div>
        <Button onClick={() => gallery.writeLine(`secret: ${JSON.stringify(draft.read())}`)}>
          Read
        </Button>
      </Sample>
    </>
  );
}

/**
 * Apart from the label, which names the button, and contentProps, the properties go to
 * OverlayModal as they are.
 */
interface VaultDialogProps {
  label: string;
  contentKey: PanelContentKey;
  /**
   * Merged with submitting and error, which come last and so overrule properties of the same name.
   */
  contentProps: Record<string, unknown>;
  maxWidth: number;
  stageHeight?: number;
}

/** Fails at the first try, and then succeeds. */
function VaultDialog({ label, contentProps, ...dialog }: VaultDialogProps) {
  const [isOpen, setOpen] = useState(false);
  const [isAsking, setAsking] = useState(false);
  const [submitting, setSubmitting] = useState(false);
  // Also remembers the first failure: while this is null, the next submission fails.
  const [error, setError] = useState<string | null>(null);

  // Clearing the error lets the next opening start over, with a first try that fails again.
  const close = () => {
    setOpen(false);
    setAsking(false);
    setError(null);
  };
  // Closing and asking return early; any other action counts as a submission.
  const onAction = (action: PanelAction) => {
    gallery.writeLine(`vault: ${JSON.stringify(action)}`);
    if (action.type === "close") return close();
    // The modal stays open beneath the question, so Cancel leads back to it.
    if (action.type === "discard-close") return setAsking(true);
    setSubmitting(true);
    // The timer sees the error of the render in which the action was sent. On the first try that
    // is null, so the message is set; the second try, sent with the message present, closes the
    // dialog.
    setTimeout(() => {
      setSubmitting(false);
      if (error) close();
      else setError("The service can't be reached.");
    }, 600);
  };

  return (
    <>
      <Button onClick={() => setOpen(true)}>{label}</Button>
      <OverlayModal
        {...dialog}
        open={isOpen}
        locked={submitting}
        contentProps={{ ...contentProps, submitting, error }}
        onAction={onAction}
        onOpenChange={close}
      />
      {isAsking && (
        <ConfirmPrompt
          danger
          title="Discard changes?"
          description="You have unsaved changes. Are you sure you want to close?"
          confirmLabel="Discard"
          onConfirm={close}
          onCancel={() => setAsking(false)}
        />
      )}
    </>
  );
}

export const section: GallerySection = { title: "Vault", Content: Vault };
