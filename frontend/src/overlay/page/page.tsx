import { I18nProvider } from "@lingui/react";
import { createRoot } from "react-dom/client";
import { i18n } from "#shared/locale/i18n.ts";
import { whenIdle } from "#shared/runtime/ground/page/when-idle.ts";
import { copySelection } from "../../components/copied-selection.ts";
import { followLanguage } from "../../components/follow-language.ts";
import { PageServicesContext } from "../../components/page-services.ts";
import { OverlayRoot } from "../overlay-root.tsx";
import { fetchPanelCode } from "../panel-content.ts";
import { runtime } from "./panel-runtime.ts";

// The page in which the desktop program draws the panels of a window. It has no client of its own: all that a panel
// shows comes with it.

const { host } = window;
if (!host) throw new Error("Panels need the bridge of the desktop program");

const container = document.getElementById("overlay-root");
if (!container) throw new Error("overlay-root element missing");
const root = createRoot(container);

document.addEventListener("copy", copySelection);
void followLanguage().then(() =>
  root.render(
    <PageServicesContext value={runtime}>
      <I18nProvider i18n={i18n}>
        <OverlayRoot host={host} />
      </I18nProvider>
    </PageServicesContext>,
  ),
);
// A packaged program has the code of its pages.
if (location.protocol.startsWith("http")) whenIdle(() => void fetchPanelCode().catch(() => {}));
