import { createRoot } from "react-dom/client";
import { bootstrapLocale } from "#shared/locale/catalogs.ts";
import { isThemeMode } from "#shared/theme/theme-mode.ts";
import { PageServicesContext } from "../components/page-services.ts";
import { TooltipGroup } from "../components/tooltip/tooltip.tsx";
import { installTabFocusGuard } from "../main/tab-focus-guard.ts";
import { runtime } from "../runtime.ts";
import { Gallery } from "./gallery.tsx";

// The gallery stands on the development server only: no build knows its document.

installTabFocusGuard(document);

const theme = new URLSearchParams(location.search).get("theme");
if (isThemeMode(theme)) runtime.theme.applyMode(theme);

await bootstrapLocale(
  () => null,
  () => runtime.detectDeviceLocale(),
);
await runtime.init();

const container = document.getElementById("root");
if (!container) throw new Error("Root container not found");
createRoot(container).render(
  <PageServicesContext value={runtime}>
    <TooltipGroup>
      <Gallery />
    </TooltipGroup>
  </PageServicesContext>,
);
