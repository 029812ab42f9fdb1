import type { ForwardedShortcut } from "./shell-shortcuts.ts";
import type { TypedKeysBridge } from "./typed-keys.ts";

/** What openers, the host and the page that draws panels say to each other. */

/** A rectangle in CSS pixels, in the coordinates of the window's content. */
export interface PanelRect {
  x: number;
  y: number;
  width: number;
  height: number;
}

export type PanelSide = "top" | "bottom" | "left" | "right";
export type PanelAlign = "start" | "center" | "end";

interface PanelBase {
  /** Identity within the window: an open with the id of an open panel replaces that panel. */
  id: string;
  contentKey?: PanelContentKey;
  /** Plain data only: it crosses to another page. */
  contentProps?: Record<string, unknown>;
  /** False leaves the keyboard where it is. */
  focusOnOpen?: boolean;
  /** Its opener has acted on the last choice, and what that changes here has come. */
  hasActed?: boolean;
}

interface AnchoredPanel extends PanelBase {
  anchor: PanelRect;
  side?: PanelSide;
  align?: PanelAlign;
  /** Gap between anchor and panel. */
  sideOffset?: number;
}

export interface MenuPanel extends AnchoredPanel {
  kind: "menu";
  /** Names one that also holds a search. To screen readers that is a dialog, with the menu in it. */
  label?: string;
  alignOffset?: number;
  minWidth?: number;
  /** "bare": the content paints its own surface. */
  surface?: "bare";
  trigger?: "click" | "contextmenu";
  /** A key has opened it. So the keyboard goes to its first entry, and not to the menu itself. */
  isByKey?: boolean;
}

export interface PopoverPanel extends AnchoredPanel {
  kind: "popover";
  /** Its name for screen readers. */
  label?: string;
  alignOffset?: number;
  matchAnchorWidth?: boolean;
  /** Bounds the host to this rectangle, so that the rest of the window stays usable. */
  hostBounds?: PanelRect;
  dismissOnInteractOutside?: boolean;
  dismissOnFocusOutside?: boolean;
  /** False draws the content without a surface. */
  shellChrome?: boolean;
}

export interface TooltipPanel extends AnchoredPanel {
  kind: "tooltip";
  text?: string;
  /** Keys shown after the text, as in "mod+/". */
  shortcut?: string;
}

export interface ModalPanel extends PanelBase {
  kind: "modal";
  maxWidth?: number;
  stageHeight?: number;
  dimBackground?: boolean;
  pinTop?: boolean;
  placement?: "center" | "top-right";
  overflow?: "hidden" | "visible" | "auto" | "clip" | "scroll";
  surface?: "default" | "glass";
  zIndex?: number;
  /** Only its opener can close it. */
  locked?: boolean;
}

export interface SwitcherPanel extends PanelBase {
  kind: "switcher";
  maxWidth?: number;
  zIndex?: number;
}

export interface WidgetPanel extends PanelBase {
  kind: "widget";
  /** Without `x` and `y` the box sits in the window's bottom-right corner. */
  x?: number;
  y?: number;
  /** How far it sits above that corner. */
  rise?: number;
  width: number;
  height: number;
  /** Cut off the box: what remains is drawn and takes input. */
  hitTestInsets?: { left?: number; top?: number; right?: number; bottom?: number };
  /** Each action of the content hands the keyboard back. */
  preserveFocusOnInteraction?: boolean;
}

export type PanelSpec =
  MenuPanel | PopoverPanel | TooltipPanel | ModalPanel | SwitcherPanel | WidgetPanel;

/**
 * Whether the panel has the window to itself while it is open: no key is for the page, and no tooltip may lie above it.
 */
export function isInteractivePanel(spec: PanelSpec): boolean {
  const { kind, focusOnOpen } = spec;
  if (kind === "popover") return focusOnOpen !== false && !spec.hostBounds;
  return kind === "menu" || kind === "modal" || kind === "switcher";
}

/** A switcher is led by keys that are held elsewhere, and a widget only has the keyboard once it asks for it. */
export function takesKeyboard({ kind, focusOnOpen }: PanelSpec): boolean {
  if (kind === "widget") return focusOnOpen === true;
  return kind !== "tooltip" && kind !== "switcher" && focusOnOpen !== false;
}

/** A menu has a use of its own for letters. */
export function takesText(spec: PanelSpec): boolean {
  return takesKeyboard(spec) && (spec.kind === "modal" || spec.kind === "popover");
}

export type PanelKind = PanelSpec["kind"];
export const PanelKind = { POPOVER: "popover", WIDGET: "widget" } as const;

type PatchOf<Panel> = Panel extends PanelSpec ? Partial<Panel> & Pick<Panel, "id" | "kind"> : never;

/** Changes some fields of the open panel that has this id and kind. */
export type PanelPatch = PatchOf<PanelSpec>;

/** Names what is drawn in a panel. */
export const PanelContentKey = {
  OmniboxSuggestions: "omnibox-suggestions",
  DownloadsPanel: "downloads-panel",
  BackgroundTabs: "background-tabs",
  SpacePathPicker: "space-path-picker",
  FindBar: "find-bar",
  AutofillOverlay: "autofill-overlay",
  AdblockShield: "adblock-shield",
  IncognitoInfo: "incognito-info",
  CommandPalette: "command-palette",
  TabSwitcher: "tab-switcher",
  ShortcutPanel: "shortcut-panel",
  TabHoverCard: "tab-hover-card",
  ExtensionsMenu: "extensions-menu",
  BrowserMenu: "browser-menu",
  SyncPending: "sync-pending",
  DevBuild: "dev-build",
  DriveSyncError: "drive-sync-error",
  RemovedDriveItem: "removed-drive-item",
  SiteInfo: "site-info",
  ModelSelectPanel: "model-select-panel",
  SelectPanel: "select-panel",
  BookmarkEdit: "bookmark-edit",
  ConfirmDialog: "confirm-dialog",
  PickerDialog: "picker-dialog",
  QuitDialog: "quit-dialog",
  BranchPicker: "branch-picker",
  BrowserImport: "browser-import",
  AccountGate: "account-gate",
  DevError: "dev-error",
  CreateDatabase: "create-database",
  RenameDatabase: "rename-database",
  ConnectComputer: "connect-computer",
  AddRemoteComputer: "add-remote-computer",
  InviteMember: "invite-member",
  AutoLogin: "auto-login",
  DesktopPermissions: "desktop-permissions",
  VaultAddSecret: "vault-add-secret",
  VaultMoveSecret: "vault-move-secret",
  VaultEnvironment: "vault-environment",
  VaultCollection: "vault-collection",
  WhatsNew: "whats-new",
  Announcement: "announcement",
  AppsInfo: "apps-info",
  AppShare: "app-share",
  DownloadApp: "download-app",
  ToastHost: "toast-host",
  SystemPrompt: "system-prompt",
  AgentProfile: "agent-profile",
  AgentAccess: "agent-access",
  SignOut: "sign-out",
  ImageCrop: "image-crop",
  ImageLightbox: "image-lightbox",
  ReportIssue: "report-issue",
  AuthLogin: "auth-login",
  ConnectRepo: "connect-repo",
  DriveItemInfo: "drive-item-info",
  ExtensionInstall: "extension-install",
  CommitModal: "commit-modal",
  Intercom: "intercom",
  SplitResizeHandle: "split-resize-handle",
} as const;

export type PanelContentKey = (typeof PanelContentKey)[keyof typeof PanelContentKey];

export type PanelCloseReason = "request" | "dismiss" | "escape" | "select" | "reload";

/** What a panel's content reports: a record with a `type`, chosen by the content. */
export type PanelAction = { type: string } & Record<string, unknown>;

/** What the page that draws panels reports. */
export type OverlayEvent =
  | { type: "overlay:ready" }
  | { type: "panel:opened"; panelId: string }
  | { type: "panel:close"; panelId: string; reason: PanelCloseReason }
  /** It has closed because it could not be drawn; with a remedy when its code has not come. */
  | { type: "panel:failed"; remedy: "connection" | "reload" | null }
  /** A chord that the panels have no use for. */
  | { type: "panel:shortcut"; input: ForwardedShortcut }
  /** A link in a panel was pressed. */
  | { type: "panel:link"; url: string }
  /** After a choice, what is typed waits until the client has acted. */
  | {
      type: "panel:action";
      panelId: string;
      action: PanelAction;
      value?: unknown;
      isChoice?: boolean;
    }
  | ({ type: "panel:layout"; panelId: string } & PanelLayout)
  | { type: "panel:yield-focus"; panelId: string }
  /**
   * A press on one that leaves the page usable, where nothing takes it. The place is one in the window. A late one came
   * after the panel had closed, while its view still lay there.
   */
  | { type: "panel:press"; x: number; y: number; isLate?: boolean };

/** The measured size of a panel's content, and where it lies in the panel's box. */
export interface PanelLayout {
  width: number;
  height: number;
  x?: number;
  y?: number;
  /** The part of a widget's box that is drawn, where that is larger. */
  filled?: PanelRect;
}

export interface OverlayHostBounds {
  /** Where panels can be drawn; of size 0 while the host is collapsed. */
  view: PanelRect;
  window: PanelRect;
}

/** How a page opens panels: the raw side of the host, which the overlay client wraps. */
export interface OverlayBridge {
  openPanel(spec: PanelSpec): Promise<void>;
  closePanel(panelId: string, reason?: PanelCloseReason): Promise<void>;
  updatePanel(patch: PanelPatch): Promise<void>;
  closeAll(reason?: PanelCloseReason): Promise<void>;
  onEvent(listener: (event: OverlayEvent) => void): () => void;

  // Where panels lie in a page of their own
  typedKeys?: TypedKeysBridge;
  /** Has that page load before the first panel. */
  prepare?(): void;
}
