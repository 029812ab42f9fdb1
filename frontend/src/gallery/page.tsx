/*
 * Boots the gallery in the browser. The copy listener, the focus guard and the theme are set up at
 * once; the asynchronous start then waits for the locale, waits for the shared runtime, replaces
 * the link opener and renders. The runtime reaches the components through context, so the
 * replacement must be in place before the first render.
 */
import { createRoot, type Root } from "react-dom/client";
import { bootstrapLocale } from "#shared/locale/catalogs.ts";
import { isThemeMode } from "#shared/theme/theme-mode.ts";
import { parseLinkTarget } from "#shared/url/deep-link.ts";
import { copySelection } from "../components/copied-selection.ts";
import { PageServicesContext } from "../components/page-services.ts";
import { TooltipGroup } from "../components/tooltip/tooltip-group.tsx";
import { installTabFocusGuard } from "../main/tab-focus-guard.ts";
import { runtime } from "../runtime.ts";
import { Gallery } from "./gallery.tsx";
import { gallery } from "./gallery-state.ts";

// The gallery stands on the development server only: no build knows its document.

document.addEventListener("copy", copySelection);
installTabFocusGuard(document);

const theme = new URLSearchParams(location.search).get("theme");
// Without a theme in the query, get returns null; the mode is applied just for a value that passes
// the guard.
if (isThemeMode(theme)) runtime.theme.applyMode(theme);

const container = document.getElementById("root");
if (!container) throw new Error("Root container not found");
void start(createRoot(container));

async function start(root: Root) {
  await bootstrapLocale(
    () => null,
    () => runtime.detectDeviceLocale(),
  );
  await runtime.init();
  tellOfLinks();
  root.render(
    <PageServicesContext value={runtime}>
      <TooltipGroup>
        <Gallery />
      </TooltipGroup>
    </PageServicesContext>,
  );
}

/** The gallery has no space and no panes: for a link into the program, its log tells what would open. */
function tellOfLinks() {
  const { navigation } = runtime.panes;
  // Saved and bound before the property is overwritten: the replacement hands external links to
  // it, and unbound it would lose its receiver.
  const smartOpenUrl = navigation.smartOpenUrl.bind(navigation);
  navigation.smartOpenUrl = async (url, options) => {
    const target = parseLinkTarget(url);
    if (target.type === "external") return smartOpenUrl(url, options);
    const place = options?.activate === false ? " in the background" : "";
    gallery.writeLine(`open${place}: ${target.type === "drive-file" ? target.path : url}`);
    return target;
  };
}
