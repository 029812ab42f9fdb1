/*
 * Shows the sign-in dialog while the wallpaper gate's state asks for it. Escape pressed anywhere
 * in the window and the dialog's own close take the same way out.
 */
import { observer } from "mobx-react-lite";
import { useEffect } from "react";
import { isComposingKey } from "#shared/runtime/shortcuts/shortcut-keys.ts";
import { runtime } from "../../runtime.ts";
import { LoginDialog } from "../account-gate/login-dialog.tsx";

export const ShellAuthModal = observer(function ShellAuthModal() {
  const isShown = runtime.wallpaperGate.state.shellAuthVisible;

  // The keyboard need not be with the dialog.
  useEffect(() => {
    if (!isShown) return;
    const onKeyDown = (event: KeyboardEvent) => {
      // An Escape that ends an input method's composition belongs to the word being typed and must
      // not close the dialog.
      if (event.key === "Escape" && !isComposingKey(event)) giveUpSigningIn();
    };
    window.addEventListener("keydown", onKeyDown);
    return () => window.removeEventListener("keydown", onKeyDown);
  }, [isShown]);

  return isShown && <LoginDialog open dismissible onClose={giveUpSigningIn} />;
});

function giveUpSigningIn() {
  runtime.accountGate.reset();
  runtime.session.dismissAuthModal();
}
