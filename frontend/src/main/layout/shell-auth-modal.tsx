import { observer } from "mobx-react-lite";
import { useEffect } from "react";
import { runtime } from "../../runtime.ts";
import { LoginDialog } from "../account-gate/login-dialog.tsx";
import { listenForEscape } from "../gates/listen-for-escape.ts";

export const ShellAuthModal = observer(function ShellAuthModal() {
  const isShown = runtime.wallpaperGate.state.shellAuthVisible;

  // The keyboard need not be with the dialog.
  useEffect(() => (isShown ? listenForEscape(giveUpSigningIn) : undefined), [isShown]);

  return isShown && <LoginDialog open dismissible onClose={giveUpSigningIn} />;
});

function giveUpSigningIn() {
  runtime.accountGate.reset();
  runtime.session.dismissAuthModal();
}
