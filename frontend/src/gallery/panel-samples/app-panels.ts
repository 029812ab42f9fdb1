/*
 * Sample fields for sharing an app, for the information on apps and for the download dialog. The
 * share variants grow out of one base by overriding a few fields, while the other two panels need
 * so little that their fields stand inline.
 */
import { PanelContentKey } from "#shared/types/overlay.ts";
import type { AppShare } from "../../overlay/apps/app-share.tsx";
import type { AppsInfo } from "../../overlay/apps/apps-info.tsx";
import type { DownloadApp } from "../../overlay/download/download-app.tsx";
import { panelSample } from "./panel-sample.ts";

/**
 * The address is held in three pieces, prefix, value and suffix.
 */
const share = {
  title: "Share Timetables",
  accessLabel: "Public access",
  accessDescription: "Anyone with the link can open this app without signing in.",
  isPublic: true,
  canChangePublicAccess: true,
  publicAccessSaving: false,
  urlLabel: "App URL",
  urlPrefix: "https://",
  urlValue: "timetables",
  urlSuffix: ".apps.example.com",
  urlEditable: true,
  urlAction: "copy",
  urlActionLabel: "Copy link",
  slugError: null,
} as const;

/**
 * The action and its label are separate fields, so a variant that changes one must change the
 * other. Saving here concerns the address: publicAccessSaving stays false from the base. Read-only
 * turns off both the address and the public access switch.
 */
export const appPanels = {
  [PanelContentKey.AppShare]: panelSample<typeof AppShare>(
    { kind: "popover", align: "end", sideOffset: 8, focusOnOpen: false },
    {
      public: share,
      saving: { ...share, urlAction: "saving", urlActionLabel: "Saving…" },
      refused: {
        ...share,
        urlAction: "save",
        urlActionLabel: "Save",
        slugError: "This address is taken.",
      },
      "read-only": { ...share, urlEditable: false, canChangePublicAccess: false },
    },
  ),
  [PanelContentKey.AppsInfo]: panelSample<typeof AppsInfo>(
    { kind: "modal", maxWidth: 880 },
    { info: {} },
  ),
  [PanelContentKey.DownloadApp]: panelSample<typeof DownloadApp>(
    { kind: "modal", maxWidth: 500 },
    { default: { reason: "default" }, "for this computer": { reason: "my-computer" } },
  ),
};
