import { renderToStaticMarkup } from "react-dom/server";
import { BootLogoMark } from "../../components/boot-logo/boot-logo.tsx";
import {
  windowControlsStyle,
  windowControlsStyleId,
} from "../../components/window-controls/window-controls-style.ts";
import { ambientPageStyle, mainPageStyle, panelPageStyle } from "./page-style.ts";

/** What the comments of a document stand for; written in while it is built. */
export const staticParts: Record<string, string> = {
  "page style": `<style>${mainPageStyle}</style><style id="${windowControlsStyleId}">${windowControlsStyle}</style>`,
  "panel page style": `<style>${panelPageStyle}</style>`,
  "ambient page style": `<style>${ambientPageStyle}</style>`,
  "boot logo": renderToStaticMarkup(
    <BootLogoMark glassPrefix="html-glass-" facetPrefix="html-facet-" />,
  ),
};
