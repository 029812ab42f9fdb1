import { I18nProvider } from "@lingui/react";
import { observer } from "mobx-react-lite";
import { useEffect, useState } from "react";
import { i18n } from "#shared/locale/i18n.ts";
import { toError } from "#shared/to-error.ts";
import { PageServicesContext } from "../components/page-services.ts";
import { PagePanels } from "../overlay/page-panels.tsx";
import { runtime } from "../runtime.ts";
import { dismissBootOverlay } from "./boot/boot-overlay.ts";
import { FirstScreen } from "./first-screen.tsx";

async function start() {
  await runtime.init();
  const userId = await runtime.accounts.getUserForWindow();
  if (userId && (await runtime.session.enter(userId)) === "logged-out") {
    runtime.accountGate.startLogin(userId);
  }
}

/** Starts the runtime, and uncovers the page once there is something worth showing. */
export const AppGate = observer(function AppGate() {
  const [isReady, setReady] = useState(runtime.initialized);
  const [startError, setStartError] = useState<Error | null>(null);
  const isShown = isReady && runtime.theme.resolved;

  useEffect(() => {
    start().then(
      () => setReady(true),
      (reason) => {
        setStartError(toError(reason));
        dismissBootOverlay();
      },
    );
  }, []);

  useEffect(() => {
    if (!isShown) return;
    const frame = requestAnimationFrame(dismissBootOverlay);
    return () => cancelAnimationFrame(frame);
  }, [isShown]);

  if (startError) throw startError;
  if (!isReady) return null;
  // The key builds every view anew in another language, so views need not watch it themselves.
  return (
    <PageServicesContext value={runtime}>
      <I18nProvider key={runtime.locale.currentLocale} i18n={i18n}>
        <FirstScreen />
      </I18nProvider>
      <PagePanels />
    </PageServicesContext>
  );
});
