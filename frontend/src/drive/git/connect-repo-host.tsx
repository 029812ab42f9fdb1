/*
 * Shows the form for connecting a repository, with a second panel over it for when a local folder
 * is asked for but cannot be picked here. What the form holds lives in the `ConnectRepoStore`;
 * `connectRepoProps` turns it into props, and `act` turns the actions of the panel into calls on
 * the store. Only the second panel has state of its own, which is why `act` gets `pickLocalPath`
 * as a function.
 */
import { observer } from "mobx-react-lite";
import { useState } from "react";
import { connectRepoProps } from "#shared/runtime/files/git/connecting/connect-repo-props.ts";
import type { ConnectRepoStore } from "#shared/runtime/files/git/connecting/connect-repo-store.ts";
import type { ConnectRepoAction } from "#shared/types/connect-repo.ts";
import { PanelContentKey } from "#shared/types/overlay.ts";
import { OverlayModal } from "../../components/overlay/overlay-modal.tsx";
import { runtime } from "../../runtime.ts";

/** Shows the form that connects a repository, and does what is asked there. */
export const ConnectRepoHost = observer(function ConnectRepoHost({
  form,
}: {
  form: ConnectRepoStore;
}) {
  const [needsComputer, setNeedsComputer] = useState(false);
  // Without access to local folders the form stays as it is, and the panel about connecting a
  // computer opens instead.
  const pickLocalPath = () => {
    if (runtime.isLocalMountAvailable) void form.chooseLocalPath();
    else setNeedsComputer(true);
  };
  return (
    <>
      <OverlayModal
        open
        contentKey={PanelContentKey.ConnectRepo}
        contentProps={connectRepoProps(form)}
        maxWidth={520}
        // Whoever leaves would not learn how it ended.
        locked={form.isLoading}
        // The ways to sign in have forms of different heights, under buttons that stay in place.
        stageHeight={560}
        onAction={(action) => act(form, action as ConnectRepoAction, pickLocalPath)}
        onOpenChange={() => form.hide()}
      />
      <OverlayModal
        open={needsComputer}
        contentKey={PanelContentKey.ConnectComputer}
        maxWidth={420}
        onAction={({ type }) => {
          // Any action closes this panel, and the one for the download opens that page as well.
          setNeedsComputer(false);
          if (type === "open-download") runtime.openDownloadApp();
        }}
        onOpenChange={setNeedsComputer}
      />
    </>
  );
});

/**
 * Stands outside the component as it needs no state but the form. Calls marked `void` are not
 * waited for.
 */
function act(form: ConnectRepoStore, action: ConnectRepoAction, pickLocalPath: () => void) {
  // Two drafts of the same shape, one for a token and one for an SSH key. Showing, hiding and
  // typing change just the draft, while saving goes through the form.
  const { pat, sshKey } = form;
  switch (action.type) {
    case "close":
      return form.hide();
    case "submit":
      return void form.submit();
    case "set-auth-mode":
      return form.setAuthMode(action.mode);
    case "set-draft-url":
      return form.setDraftUrl(action.value);
    case "select-github-repo":
      // A picked repository fills the same field as typing does, so submitting need not know which
      // way the URL came.
      return form.setDraftUrl(action.cloneUrl);
    case "pick-local-path":
      return pickLocalPath();
    case "set-credential-id":
      return form.setCredentialId(action.credentialId);
    case "delete-credential":
      return void form.deleteCredential(action.credentialId);
    case "set-checkout-computer-id":
      return form.setCheckoutComputerId(action.checkoutComputerId);
    case "install-github-app":
      return void form.installGitHubApp();
    case "refresh-repos":
      return void form.refreshRepos();
    case "show-pat-form":
      return pat.setVisible(true);
    case "hide-pat-form":
      return pat.setVisible(false);
    case "set-pat-name":
      return pat.setName(action.value);
    case "set-pat-token":
      return pat.setSecret(action.value);
    case "set-pat-username":
      return pat.setUsername(action.value);
    case "save-pat":
      return void form.savePat();
    case "show-ssh-form":
      return sshKey.setVisible(true);
    case "hide-ssh-form":
      return sshKey.setVisible(false);
    case "set-ssh-name":
      return sshKey.setName(action.value);
    case "set-ssh-private-key":
      return sshKey.setSecret(action.value);
    case "save-ssh":
      return void form.saveSshKey();
  }
}
