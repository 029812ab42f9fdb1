/*
 * Turns the dialog state of the vault into overlay panels and confirmation prompts.
 * `page.dialogs.open` holds one dialog at a time, and its `kind` picks the host. A host passes
 * data into its panel through `contentProps`, takes actions back through `onAction` and turns them
 * into calls on the page or its dialogs. Progress and errors return the same way as props; no host
 * closes its dialog after a submit, so that is left to the called methods.
 */
import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import { discardQuestion, type OpenVault } from "#shared/runtime/control/vault/open-vault.ts";
import { secretTemplates } from "#shared/runtime/control/vault/secret-kinds.ts";
import type { SecretGroup, VaultDialog } from "#shared/runtime/control/vault/vault-dialogs.ts";
import { PanelContentKey } from "#shared/types/overlay.ts";
import { ConfirmPrompt } from "../../components/overlay/confirm-prompt.tsx";
import { OverlayModal } from "../../components/overlay/overlay-modal.tsx";
import type {
  VaultAddSecretAction,
  VaultGroupAction,
  VaultMoveSecretAction,
} from "../../overlay/vault/vault-dialog-types.ts";

/** So long the button stays closed that deletes a collection or an environment with its secrets. */
const deletionHoldSeconds = 10;

/**
 * Picks the members of the union by kind, so a host sees the fields of its own dialog without
 * casts. `DialogOf<"move-secret">` has `secret`; a union of two kinds yields both members.
 */
type DialogOf<Kind extends VaultDialog["kind"]> = Extract<VaultDialog, { kind: Kind }>;

/** Shows the dialog that the page asks for, and the question before an edit goes. */
export const VaultDialogHosts = observer(function VaultDialogHosts({ page }: { page: OpenVault }) {
  // The question about an edit hangs on `afterDiscard` and not on `open`, so it can appear with no
  // dialog open.
  const { open } = page.dialogs;
  return (
    <>
      {open && <DialogHost page={page} dialog={open} />}
      {page.afterDiscard && (
        <ConfirmPrompt
          danger
          title={discardQuestion().title}
          description={discardQuestion().subtitle}
          confirmLabel={t`Discard`}
          onConfirm={() => page.answerDiscard(true)}
          onCancel={() => page.answerDiscard(false)}
        />
      )}
    </>
  );
});

/**
 * Two pairs of kinds share a host, which tells them apart by `kind` again. There is no fallback,
 * so a new kind in `VaultDialog` needs its own case.
 */
function DialogHost({ page, dialog }: { page: OpenVault; dialog: VaultDialog }) {
  switch (dialog.kind) {
    case "new-secret":
      return <NewSecretHost page={page} />;
    case "move-secret":
      return <MoveSecretHost page={page} dialog={dialog} />;
    case "collection":
    case "environment":
      return <GroupHost page={page} dialog={dialog} />;
    case "delete-group":
      return <DeleteGroupPrompt page={page} group={dialog.group} />;
    case "delete-listed":
    case "delete-secret":
      return <DeleteSecretPrompt page={page} dialog={dialog} />;
  }
}

/**
 * The question about unsaved input is drawn beside the panel and not in its place: the panel stays
 * mounted underneath, and cancelling returns to what was typed.
 */
const NewSecretHost = observer(function NewSecretHost({ page }: { page: OpenVault }) {
  const { dialogs } = page;
  // "close" ends the dialog at once, "discard-close" merely raises the question, and what remains
  // is the submitted form.
  const onAction = (action: VaultAddSecretAction) => {
    if (action.type === "close") return dialogs.close();
    if (action.type === "discard-close") return dialogs.setAsksToDiscard(true);
    // Strips the action's tag, so that `createSecret` gets the form fields alone.
    const { type: _, ...form } = action;
    // Not awaited: the panel learns of progress and failure through `stateOf` on the next render,
    // and is locked while the submit runs.
    void page.createSecret(form);
  };
  return (
    <>
      <OverlayModal
        open
        contentKey={PanelContentKey.VaultAddSecret}
        contentProps={{ ...placesOf(page), ...stateOf(page), templates: secretTemplates() }}
        maxWidth={480}
        locked={dialogs.isSubmitting}
        onAction={(action) => onAction(action as VaultAddSecretAction)}
        onOpenChange={() => dialogs.close()}
      />
      {dialogs.asksToDiscard && (
        <ConfirmPrompt
          danger
          title={discardQuestion().title}
          description={t`You have unsaved changes. Are you sure you want to close?`}
          confirmLabel={t`Discard`}
          onConfirm={() => dialogs.close()}
          onCancel={() => dialogs.setAsksToDiscard(false)}
        />
      )}
    </>
  );
});

interface HostProps<Kind extends VaultDialog["kind"]> {
  page: OpenVault;
  dialog: DialogOf<Kind>;
}

/**
 * The panel gets all places along with the secret's present collection and environment, so it
 * knows where the secret is now.
 */
const MoveSecretHost = observer(function MoveSecretHost(props: HostProps<"move-secret">) {
  const { page, dialog } = props;
  const { dialogs } = page;
  const { secret } = dialog;
  // Once "close" is ruled out, the action itself carries the target of the move and is handed on
  // whole.
  const onAction = (action: VaultMoveSecretAction) => {
    if (action.type === "close") dialogs.close();
    else void dialogs.moveSecret(secret, action);
  };
  return (
    <OverlayModal
      open
      contentKey={PanelContentKey.VaultMoveSecret}
      contentProps={{
        ...placesOf(page),
        ...stateOf(page),
        secretName: secret.name,
        currentCollectionId: secret.collectionId,
        currentEnvironmentId: secret.environmentId,
      }}
      maxWidth={420}
      locked={dialogs.isSubmitting}
      onAction={(action) => onAction(action as VaultMoveSecretAction)}
      onOpenChange={() => dialogs.close()}
    />
  );
});

/**
 * Covers four cases with one panel host. `kind` picks the panel and the presence of `group` picks
 * the mode: an environment dialog without a group opens `VaultEnvironment` in "create" mode and
 * ends in `createGroup` with the parent's id, while one with a group ends in `renameGroup`.
 */
const GroupHost = observer(function GroupHost(props: HostProps<"collection" | "environment">) {
  const { page, dialog } = props;
  const { dialogs } = page;
  const { group, kind } = dialog;
  // A collection has no parent, so `createGroup` gets `undefined` for it.
  const collectionId = kind === "environment" ? dialog.collectionId : undefined;
  const onAction = (action: VaultGroupAction) => {
    if (action.type === "close") return dialogs.close();
    // Takes the two editable values by name and leaves the action's tag behind.
    const { name, slug } = action;
    if (group) void dialogs.renameGroup(group, { name, slug });
    else void page.createGroup({ name, slug }, collectionId);
  };
  return (
    <OverlayModal
      open
      contentKey={
        kind === "collection" ? PanelContentKey.VaultCollection : PanelContentKey.VaultEnvironment
      }
      contentProps={{
        ...stateOf(page),
        mode: group ? "edit" : "create",
        initial: group && { id: group.id, name: group.name, slug: group.slug },
      }}
      maxWidth={380}
      locked={dialogs.isSubmitting}
      onAction={(action) => onAction(action as VaultGroupAction)}
      onOpenChange={() => dialogs.close()}
    />
  );
});

/**
 * A group with a `collectionId` is an environment, one without is a collection; the wording of the
 * warning depends on it. Because the secrets inside go too, the prompt asks for the typed name and
 * also holds the button closed for `deletionHoldSeconds`.
 */
function DeleteGroupPrompt({ page, group }: { page: OpenVault; group: SecretGroup }) {
  const { name } = group;
  return (
    <ConfirmPrompt
      danger
      title={t`Delete "${name}"?`}
      description={
        group.collectionId
          ? t`This will permanently delete the environment and every secret assigned to it. This cannot be undone. Type "${name}" to confirm.`
          : t`This will permanently delete the collection, all of its environments, and every secret inside it. This cannot be undone. Type "${name}" to confirm.`
      }
      confirmLabel={t`Delete`}
      confirmMatch={name}
      holdSeconds={deletionHoldSeconds}
      onConfirm={() => void page.deleteGroup(group)}
      onCancel={() => page.dialogs.close()}
    />
  );
}

/**
 * Serves two kinds of question. "delete-listed" wants the name typed and then just calls
 * `showForDeletion`; "delete-secret" needs no typing and is the one that calls `deleteSecret`. The
 * `key` mounts a fresh prompt when one kind follows the other, so that no typed text or other
 * local state carries over.
 */
function DeleteSecretPrompt({ page, dialog }: HostProps<"delete-listed" | "delete-secret">) {
  const { kind, secret } = dialog;
  const { name } = secret;
  const isListed = kind === "delete-listed";
  return (
    <ConfirmPrompt
      key={kind}
      danger
      title={t`Delete "${name}"?`}
      description={
        isListed
          ? t`This will permanently delete this secret and all its data. Type "${name}" to confirm.`
          : t`This will permanently remove this secret and all its encrypted data. Your agent will no longer be able to access it.`
      }
      confirmLabel={t`Delete`}
      confirmMatch={isListed ? name : undefined}
      onConfirm={() => (isListed ? page.showForDeletion(secret) : void page.deleteSecret(secret))}
      onCancel={() => page.dialogs.close()}
    />
  );
}

/**
 * Reduces each collection to the three values the panels need. It is called while an observer host
 * renders, so a change to the collections reaches an open panel.
 */
function placesOf({ vault }: OpenVault) {
  const { all, allEnvironments } = vault.collections;
  return {
    collections: all.map(({ id, name, slug }) => ({ id, name, slug })),
    environments: allEnvironments,
  };
}

/**
 * Also read during a host's render: the start of a submit or a new error redraws the open panel.
 */
function stateOf({ dialogs }: OpenVault) {
  return { submitting: dialogs.isSubmitting, error: dialogs.error };
}
