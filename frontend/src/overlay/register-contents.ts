import { lazy } from "react";
import { PanelContentKey } from "#shared/types/overlay.ts";
import { SelectOptionList } from "../components/select/select-option-list.tsx";
import { SignOut } from "./account/sign-out.tsx";
import { BrowserMenu } from "./browser-menu.tsx";
import { ConfirmDialog } from "./dialogs/confirm-dialog.tsx";
import { PickerDialog } from "./dialogs/picker-dialog.tsx";
import { QuitDialog } from "./dialogs/quit-dialog.tsx";
import { CommandPalette } from "./palette/command-palette.tsx";
import { ShortcutPanel } from "./palette/shortcut-panel.tsx";
import { registerPanelContent } from "./panel-content.ts";
import { SplitResizeHandle } from "./split-resize-handle.tsx";
import { TabHoverCard } from "./tab-hover-card.tsx";
import { ToastHost } from "./toasts/toast-host.tsx";

// What panels can show. A large content comes by `lazy(() => import(…))`.

registerPanelContent(
  PanelContentKey.AccountGate,
  lazy(async () => ({ default: (await import("./account/account-gate.tsx")).AccountGate })),
);
registerPanelContent(
  PanelContentKey.AgentProfile,
  lazy(async () => ({ default: (await import("./dialogs/agent-profile.tsx")).AgentProfile })),
);
registerPanelContent(
  PanelContentKey.Announcement,
  lazy(async () => ({ default: (await import("./dialogs/announcement.tsx")).Announcement })),
);
registerPanelContent(
  PanelContentKey.AuthLogin,
  lazy(async () => ({ default: (await import("./account/auth-login.tsx")).AuthLogin })),
);
registerPanelContent(PanelContentKey.BrowserMenu, BrowserMenu);
registerPanelContent(PanelContentKey.CommandPalette, CommandPalette);
registerPanelContent(PanelContentKey.ConfirmDialog, ConfirmDialog);
registerPanelContent(
  PanelContentKey.DevError,
  lazy(async () => ({ default: (await import("./dialogs/dev-error.tsx")).DevError })),
);
registerPanelContent(
  PanelContentKey.DownloadApp,
  lazy(async () => ({ default: (await import("./download/download-app.tsx")).DownloadApp })),
);
registerPanelContent(
  PanelContentKey.ModelSelectPanel,
  lazy(async () => ({
    default: (await import("../components/model-picker/model-select-panel.tsx")).ModelSelectPanel,
  })),
);
registerPanelContent(
  PanelContentKey.ImageLightbox,
  lazy(async () => ({ default: (await import("./image-lightbox.tsx")).ImageLightbox })),
);
registerPanelContent(
  PanelContentKey.FindBar,
  lazy(async () => ({ default: (await import("./find-bar.tsx")).FindBar })),
);
registerPanelContent(PanelContentKey.PickerDialog, PickerDialog);
registerPanelContent(PanelContentKey.QuitDialog, QuitDialog);
registerPanelContent(
  PanelContentKey.ReportIssue,
  lazy(async () => ({ default: (await import("./report/report-issue.tsx")).ReportIssue })),
);
registerPanelContent(PanelContentKey.SelectPanel, SelectOptionList);
registerPanelContent(PanelContentKey.ShortcutPanel, ShortcutPanel);
registerPanelContent(PanelContentKey.SignOut, SignOut);
registerPanelContent(PanelContentKey.SplitResizeHandle, SplitResizeHandle);
registerPanelContent(PanelContentKey.TabHoverCard, TabHoverCard);
registerPanelContent(PanelContentKey.ToastHost, ToastHost);
registerPanelContent(
  PanelContentKey.WhatsNew,
  lazy(async () => ({ default: (await import("./dialogs/whats-new.tsx")).WhatsNew })),
);
