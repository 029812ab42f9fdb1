/*
 * Starts the ambient page in the ambient-root element, and throws if that is missing. Everything
 * but the copy handler waits for followLanguage to resolve; then the AmbientPage is made, Escape
 * and the pointer are wired to it, and the window is drawn.
 */
import { I18nProvider } from "@lingui/react";
import { flushSync } from "react-dom";
import { createRoot } from "react-dom/client";
import { i18n } from "#shared/locale/i18n.ts";
import { copySelection } from "../components/copied-selection.ts";
import { followLanguage } from "../components/follow-language.ts";
import { PageServicesContext } from "../components/page-services.ts";
import { AmbientPage } from "./ambient-page.ts";
import { runtime } from "./ambient-runtime.ts";
import { AmbientWindow } from "./ambient-window.tsx";
import { followPointer } from "./pointer-place.ts";

const container = document.getElementById("ambient-root");
if (!container) throw new Error("ambient-root element missing");

document.addEventListener("copy", copySelection);
void followLanguage().then(() => {
  const page = new AmbientPage(window.ambient);
  window.addEventListener("keydown", (event) => {
    // A list that is open takes it for itself.
    if (event.key !== "Escape" || event.defaultPrevented || event.isComposing) return;
    event.preventDefault();
    page.dismiss();
  });
  // Without window.ambient there is nobody to tell, so the pointer is not followed.
  if (window.ambient) followPointer(window.ambient.setInteractive);
  // A plain render may be carried out later; flushSync has the tree in the document before
  // followHotkeys is called.
  flushSync(() =>
    createRoot(container).render(
      <PageServicesContext value={runtime}>
        <I18nProvider i18n={i18n}>
          <AmbientWindow page={page} />
        </I18nProvider>
      </PageServicesContext>,
    ),
  );
  page.followHotkeys();
});
