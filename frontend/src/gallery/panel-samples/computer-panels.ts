/*
 * Sample fields for adding a computer, logging in to it, granting it permissions and showing what
 * still waits to be synced. No values are shared between the panels, so the variants are written
 * out in the map itself, beside the frame options. The type argument of panelSample checks them
 * against the component.
 */
import { PanelContentKey } from "#shared/types/overlay.ts";
import type { AddRemoteComputer } from "../../overlay/computers/add-remote-computer.tsx";
import type { AutoLogin } from "../../overlay/computers/auto-login.tsx";
import type { DesktopPermissions } from "../../overlay/computers/desktop-permissions.tsx";
import type { SyncPending } from "../../overlay/computers/sync-pending.tsx";
import type { ConnectComputer } from "../../overlay/git/connecting/connect-computer.tsx";
import { panelSample } from "./panel-sample.ts";

/**
 * Busy and refused exclude each other in the login samples: the error is null while busy is true,
 * and busy is false again once there is an error. The permission variants go from none to both,
 * and the middle one is also the case where synced is false.
 */
export const computerPanels = {
  [PanelContentKey.AddRemoteComputer]: panelSample<typeof AddRemoteComputer>(
    { kind: "modal", maxWidth: 460 },
    {
      choice: {},
      busy: { adding: true },
      refused: { error: "The service can't be reached." },
    },
  ),
  [PanelContentKey.AutoLogin]: panelSample<typeof AutoLogin>(
    { kind: "modal", maxWidth: 400 },
    {
      empty: { username: "ada", busy: false, error: null },
      busy: { username: "ada", busy: true, error: null },
      refused: {
        username: "ada",
        busy: false,
        error: "Failed to configure. Check the password and try again.",
      },
    },
  ),
  [PanelContentKey.ConnectComputer]: panelSample<typeof ConnectComputer>(
    { kind: "modal", maxWidth: 420 },
    { text: {} },
  ),
  [PanelContentKey.DesktopPermissions]: panelSample<typeof DesktopPermissions>(
    { kind: "modal", maxWidth: 480 },
    {
      "none granted": { accessibility: false, screenRecording: false, synced: true },
      "one granted": { accessibility: true, screenRecording: false, synced: false },
      "all granted": { accessibility: true, screenRecording: true, synced: true },
    },
  ),
  [PanelContentKey.SyncPending]: panelSample<typeof SyncPending>(
    { kind: "popover", sideOffset: 6 },
    {
      changes: {
        items: [
          { label: "Messages", count: 3 },
          { label: "Files", count: 128 },
        ],
      },
    },
  ),
};
