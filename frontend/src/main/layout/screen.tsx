import { observer } from "mobx-react-lite";
import { runtime } from "../../runtime.ts";
import { CreateSpacePage, OnboardingSteps } from "../places.tsx";
import { ComputerShell } from "./computer-shell.tsx";
import { ShellAuthModal } from "./shell-auth-modal.tsx";
import { ShellRow, ShellSession } from "./shell-session.tsx";
import { UserShell } from "./user-shell.tsx";

/** What lies under the gates. The account gate has no screen of its own: the session's stays. */
export const Screen = observer(function Screen() {
  const { wallpaperGate, session, onboarding } = runtime;
  const { screen } = wallpaperGate;
  const identity = session.activeSession?.type;

  if (screen === "wallpaper") {
    return (
      <ShellSession>
        <ShellRow />
      </ShellSession>
    );
  }
  if (identity === "computer") return <ComputerShell />;
  if (identity === "user" && screen === "create-space") {
    return (
      <ShellSession>
        {onboarding.firstRunVisible ? <OnboardingSteps /> : <CreateSpacePage />}
      </ShellSession>
    );
  }
  return (
    <ShellSession>
      <UserShell />
      {identity === "user" && onboarding.spaceStep && <OnboardingSteps />}
      <ShellAuthModal />
    </ShellSession>
  );
});
