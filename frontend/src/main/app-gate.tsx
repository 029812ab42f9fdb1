import { t } from "@lingui/core/macro";
import { I18nProvider } from "@lingui/react";
import { observer } from "mobx-react-lite";
import { useEffect, useState } from "react";
import { i18n } from "#shared/locale/i18n.ts";
import { leaveFirstWords, takeFirstSearch } from "#shared/runtime/ground/page/first-words.ts";
import { takeFirstWords } from "#shared/runtime/ground/page/take-first-words.ts";
import { pageBuild } from "#shared/sync/page-build.ts";
import { toError } from "#shared/to-error.ts";
import { hasMessageBox } from "../components/field/use-stray-letters.ts";
import { GateStatusCard } from "../components/status/gate-status-card.tsx";
import { runtime } from "../runtime.ts";
import { dismissBootOverlay } from "./boot/boot-overlay.ts";
import { watchDevRuntimeStart } from "./boot/boot-watch.ts";
import { WindowFrame } from "./frame/window-frame.tsx";
import { FullscreenAccountGate } from "./gates/fullscreen-account-gate.tsx";
import { FadeIn, GateFade } from "./gates/gate-fade.tsx";
import { SyncGate } from "./gates/sync-gate.tsx";
import { Screen } from "./layout/screen.tsx";
import { ShellRow } from "./layout/shell-session.tsx";

/** Starts the runtime, and uncovers the page once there is something worth showing. */
export const AppGate = observer(function AppGate() {
  const [isReady, setReady] = useState(runtime.initialized);
  const [startError, setStartError] = useState<string | null>(null);

  useEffect(() => {
    if (isReady || startError) return;
    startPage().then(
      () => setReady(true),
      (reason) => {
        setStartError(startErrorText(reason));
        dismissBootOverlay();
        leaveHiddenPage();
      },
    );
    return watchDevRuntimeStart();
  }, [isReady, startError]);

  if (isReady) {
    return (
      <I18nProvider i18n={i18n}>
        <WindowFrame>
          <Screen />
          <Gates />
        </WindowFrame>
      </I18nProvider>
    );
  }
  return (
    <WindowFrame>
      {startError ? (
        <GateFade visible interactive position="absolute">
          <FadeIn>
            <GateStatusCard error={startError} onRetry={() => setStartError(null)} />
          </FadeIn>
        </GateFade>
      ) : (
        <ShellRow />
      )}
    </WindowFrame>
  );
});

/** An older shell may lack what its page needs, and stays until the program ends. */
function startErrorText(reason: unknown): string {
  const text = `Failed to initialize: ${toError(reason).message || reason}`;
  const isShellOlder = window.tovane && (window.tovane.build ?? 0) < pageBuild();
  return isShellOlder ? `${t`Quit Tovane and start it again.`} ${text}` : text;
}

/** Ends in the session of the window's user, so that the first screen already knows of it. */
async function startPage(): Promise<void> {
  await runtime.init();
  const { accounts, session, accountGate } = runtime;
  const userId = await accounts.getUserForWindow();
  // The device goes on by itself where its user has left it to.
  if (!userId || session.isComputerWindow) return;
  if ((await session.enter(userId)) === "logged-out") accountGate.startLogin(userId);
}

/** The user may have gone on in a web page while this one loaded, and has the keyboard here from now on. */
const leaveHiddenPage = () => window.tovane?.focus?.settle(true);

/** A page that has just opened may still make room for a message box. */
const withoutBoxMs = 3000;

/** What covers the screen, the boot overlay included. */
const Gates = observer(function Gates() {
  const { screen, mode, accountGateVisible, displayTitle, error } = runtime.wallpaperGate.state;
  // An error does not wait for the theme, which may be among what could not be loaded.
  const isWorthShowing = error !== null || (screen !== "wallpaper" && runtime.theme.resolved);

  // The overlay has the same logo, but no word on what takes so long.
  const isUncovered = isWorthShowing || displayTitle !== null;
  useEffect(() => {
    if (!isUncovered) return;
    const frame = requestAnimationFrame(dismissBootOverlay);
    return () => cancelAnimationFrame(frame);
  }, [isUncovered]);

  // What was typed is for no other field than a message box, and waits for that however long it takes.
  const isShell = screen === "shell";
  const mayHaveBox = mode === "opening-session" || (isShell && hasMessageBox());
  const isForNobody = isWorthShowing && !mayHaveBox;
  const hasFailed = error !== null;
  useEffect(() => {
    if (!isForNobody) return;
    if (!isShell) leaveHiddenPage();
    // "Retry" still leads to the box.
    if (hasFailed) return leaveFirstWords();
    const drop = () => {
      takeFirstSearch();
      takeFirstWords(() => {});
    };
    const timer = setTimeout(drop, isShell ? withoutBoxMs : 0);
    return () => clearTimeout(timer);
  }, [hasFailed, isForNobody, isShell]);

  return (
    <>
      <SyncGate visible={screen === "wallpaper"} />
      <FullscreenAccountGate visible={accountGateVisible} />
    </>
  );
});
