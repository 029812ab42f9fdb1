/*
 * Ties the keys of panels to the components that draw them, as a side effect of being imported;
 * nothing is exported. It has to run before a panel is drawn, since `getPanelContent` gives null
 * for a key that is not registered yet. Small contents are imported above and are ready at once,
 * while the others are given as loaders, whose code comes when a panel first shows them or when
 * `fetchPanelCode` asks for it ahead of time. Both ways end in the same map, so whoever looks up a
 * key can't tell them apart.
 */
import { PanelContentKey } from "#shared/types/overlay.ts";
import { ModelSelectPanel } from "../components/model-picker/model-select-panel.tsx";
import { SelectOptionList } from "../components/select/select-option-list.tsx";
import { SignOut } from "./account-gate/sign-out.tsx";
import { BrowserMenu } from "./browser-menu.tsx";
import { SyncPending } from "./computers/sync-pending.tsx";
import { ConfirmDialog } from "./dialogs/confirm-dialog.tsx";
import { PickerDialog } from "./dialogs/picker-dialog.tsx";
import { QuitDialog } from "./dialogs/quit-dialog.tsx";
import { CommandPalette } from "./palette/command-palette.tsx";
import { ShortcutPanel } from "./palette/shortcut-panel.tsx";
import { registerPanelCode, registerPanelContent } from "./panel-content.ts";
import { SplitResizeHandle } from "./split-resize-handle.tsx";
import { TabHoverCard } from "./tab-hover-card.tsx";
import { ToastHost } from "./toasts/toast-host.tsx";

// What panels can show. A large content comes by `import()`.

registerPanelCode(
  PanelContentKey.AccountGate,
  async () => (await import("./account-gate/account-gate.tsx")).AccountGate,
);
// A loader has to return the component itself, not the module: `registerPanelCode` wraps the
// result as the `default` that React's `lazy` expects. That is why each one picks a named export
// after the `import()`.
registerPanelCode(
  PanelContentKey.AdblockShield,
  async () => (await import("./browser/adblock-shield.tsx")).AdblockShield,
);
registerPanelCode(
  PanelContentKey.AddRemoteComputer,
  async () => (await import("./computers/add-remote-computer.tsx")).AddRemoteComputer,
);
registerPanelCode(
  PanelContentKey.AgentAccess,
  async () => (await import("./dialogs/agent-access.tsx")).AgentAccess,
);
// If the code can't be fetched, the `lazy` view keeps that failure. `registerPanelCode` then notes
// the key, and `renewPanelContent` puts a fresh view in its place for the next panel.
registerPanelCode(
  PanelContentKey.AgentProfile,
  async () => (await import("./dialogs/agent-profile.tsx")).AgentProfile,
);
registerPanelCode(
  PanelContentKey.Announcement,
  async () => (await import("./dialogs/announcement.tsx")).Announcement,
);
registerPanelCode(
  PanelContentKey.AppShare,
  async () => (await import("./apps/app-share.tsx")).AppShare,
);
registerPanelCode(
  PanelContentKey.AppsInfo,
  async () => (await import("./apps/apps-info.tsx")).AppsInfo,
);
// The first panel of such a key suspends until the code is there, so a `Suspense` boundary has to
// stand above it. Later panels get the same view, already resolved.
registerPanelCode(
  PanelContentKey.AuthLogin,
  async () => (await import("./account-gate/auth-login.tsx")).AuthLogin,
);
registerPanelCode(
  PanelContentKey.AutoLogin,
  async () => (await import("./computers/auto-login.tsx")).AutoLogin,
);
registerPanelCode(
  PanelContentKey.AutofillOverlay,
  async () => (await import("./browser/autofill-overlay.tsx")).AutofillOverlay,
);
registerPanelCode(
  PanelContentKey.BackgroundTabs,
  async () => (await import("./browser/background-tabs.tsx")).BackgroundTabs,
);
registerPanelCode(
  PanelContentKey.BookmarkEdit,
  async () => (await import("./browser/bookmark-edit.tsx")).BookmarkEdit,
);
registerPanelCode(
  PanelContentKey.BranchPicker,
  async () => (await import("./git/branch-picker.tsx")).BranchPicker,
);
registerPanelCode(
  PanelContentKey.BrowserImport,
  async () => (await import("./browser/browser-import.tsx")).BrowserImport,
);
// Part of this module's own imports, so it opens without a fetch and is not in the list that
// `fetchPanelCode` goes through. In return its code is loaded at startup, whether or not it is
// shown.
registerPanelContent(PanelContentKey.BrowserMenu, BrowserMenu);
// The compiler does not check that the properties fit the key. If `CommandPaletteProps` changes,
// whatever opens this key has to change with it.
registerPanelContent(PanelContentKey.CommandPalette, CommandPalette);
// The key and the component differ in name. Only the key is looked up, so the component or its
// file can be renamed by a change to this call alone.
registerPanelCode(
  PanelContentKey.CommitModal,
  async () => (await import("./git/commit-dialog.tsx")).CommitDialog,
);
registerPanelContent(PanelContentKey.ConfirmDialog, ConfirmDialog);
registerPanelCode(
  PanelContentKey.ConnectComputer,
  async () => (await import("./git/connecting/connect-computer.tsx")).ConnectComputer,
);
registerPanelCode(
  PanelContentKey.ConnectRepo,
  async () => (await import("./git/connecting/connect-repo.tsx")).ConnectRepo,
);
// This key and the next load the same file and take different exports from it. A module is
// evaluated once, so the second `import()` gets the one that is already there.
registerPanelCode(
  PanelContentKey.CreateDatabase,
  async () => (await import("./dialogs/database-dialogs.tsx")).CreateDatabase,
);
registerPanelCode(
  PanelContentKey.RenameDatabase,
  async () => (await import("./dialogs/database-dialogs.tsx")).RenameDatabase,
);
registerPanelCode(
  PanelContentKey.DesktopPermissions,
  async () => (await import("./computers/desktop-permissions.tsx")).DesktopPermissions,
);
registerPanelCode(
  PanelContentKey.DevBuild,
  async () => (await import("./dev-tools/dev-build.tsx")).DevBuild,
);
registerPanelCode(
  PanelContentKey.DevError,
  async () => (await import("./dialogs/dev-error.tsx")).DevError,
);
registerPanelCode(
  PanelContentKey.DownloadApp,
  async () => (await import("./download/download-app.tsx")).DownloadApp,
);
// `fetchPanelCode` calls the loader directly and drops what it returns. The gain is that the
// module is then loaded, so a later `import()` of the same path needs no network.
registerPanelCode(
  PanelContentKey.DownloadsPanel,
  async () => (await import("./browser/downloads-panel.tsx")).DownloadsPanel,
);
registerPanelCode(
  PanelContentKey.DriveItemInfo,
  async () => (await import("./drive/drive-item-info.tsx")).DriveItemInfo,
);
registerPanelCode(
  PanelContentKey.DriveSyncError,
  async () => (await import("./drive/drive-sync-error.tsx")).DriveSyncError,
);
registerPanelCode(
  PanelContentKey.RemovedDriveItem,
  async () => (await import("./drive/removed-drive-item.tsx")).RemovedDriveItem,
);
registerPanelCode(
  PanelContentKey.ExtensionInstall,
  async () => (await import("./browser/extension-install.tsx")).ExtensionInstall,
);
registerPanelCode(
  PanelContentKey.ExtensionsMenu,
  async () => (await import("./browser/extensions-menu.tsx")).ExtensionsMenu,
);
// Comes from the shared components, not from the overlay's own folders; the registry takes any
// component.
registerPanelContent(PanelContentKey.ModelSelectPanel, ModelSelectPanel);
registerPanelCode(
  PanelContentKey.ImageCrop,
  async () => (await import("./image-crop/image-crop.tsx")).ImageCrop,
);
registerPanelCode(
  PanelContentKey.ImageLightbox,
  async () => (await import("./image-lightbox.tsx")).ImageLightbox,
);
registerPanelCode(PanelContentKey.FindBar, async () => (await import("./find-bar.tsx")).FindBar);
registerPanelCode(
  PanelContentKey.IncognitoInfo,
  async () => (await import("./browser/incognito-info.tsx")).IncognitoInfo,
);
registerPanelCode(
  PanelContentKey.InviteMember,
  async () => (await import("./dialogs/invite-member.tsx")).InviteMember,
);
registerPanelCode(
  PanelContentKey.Intercom,
  async () => (await import("./support/messenger.tsx")).Messenger,
);
registerPanelCode(
  PanelContentKey.OmniboxSuggestions,
  async () => (await import("./browser/omnibox-suggestions.tsx")).OmniboxSuggestions,
);
registerPanelContent(PanelContentKey.PickerDialog, PickerDialog);
registerPanelContent(PanelContentKey.QuitDialog, QuitDialog);
registerPanelCode(
  PanelContentKey.ReportIssue,
  async () => (await import("./report/report-issue.tsx")).ReportIssue,
);
// One more key whose component has another name: a panel opened for `SelectPanel` draws
// `SelectOptionList`.
registerPanelContent(PanelContentKey.SelectPanel, SelectOptionList);
registerPanelContent(PanelContentKey.ShortcutPanel, ShortcutPanel);
registerPanelContent(PanelContentKey.SignOut, SignOut);
registerPanelCode(
  PanelContentKey.SiteInfo,
  async () => (await import("./browser/site-info.tsx")).SiteInfo,
);
registerPanelCode(
  PanelContentKey.SpacePathPicker,
  async () => (await import("./browser/space-path-picker.tsx")).SpacePathPicker,
);
registerPanelContent(PanelContentKey.SplitResizeHandle, SplitResizeHandle);
// It is asked for only while no code can be fetched.
registerPanelContent(PanelContentKey.SyncPending, SyncPending);
registerPanelCode(
  PanelContentKey.SystemPrompt,
  async () => (await import("./dev-tools/system-prompt.tsx")).SystemPrompt,
);
registerPanelContent(PanelContentKey.TabHoverCard, TabHoverCard);
registerPanelCode(
  PanelContentKey.TabSwitcher,
  async () => (await import("./browser/tab-switcher.tsx")).TabSwitcher,
);
registerPanelContent(PanelContentKey.ToastHost, ToastHost);
registerPanelCode(
  PanelContentKey.VaultAddSecret,
  async () => (await import("./vault/vault-add-secret.tsx")).VaultAddSecret,
);
// Shares its file with `VaultEnvironment` below, yet each key has its own `lazy` view, so a failed
// fetch of one is renewed apart from the other.
registerPanelCode(
  PanelContentKey.VaultCollection,
  async () => (await import("./vault/vault-group.tsx")).VaultCollection,
);
registerPanelCode(
  PanelContentKey.VaultEnvironment,
  async () => (await import("./vault/vault-group.tsx")).VaultEnvironment,
);
registerPanelCode(
  PanelContentKey.VaultMoveSecret,
  async () => (await import("./vault/vault-move-secret.tsx")).VaultMoveSecret,
);
// Loaders are awaited one after another in the order of these calls, so `fetchPanelCode` gets to
// this one last, and only if those before it have come.
registerPanelCode(
  PanelContentKey.WhatsNew,
  async () => (await import("./dialogs/whats-new.tsx")).WhatsNew,
);
