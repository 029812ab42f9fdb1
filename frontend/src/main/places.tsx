import { loadTabCode } from "#shared/runtime/workspace/tabs/create-tab.ts";
import { onDemand } from "../components/on-demand.tsx";
import { runtime } from "../runtime.ts";
import { stayInSpace } from "./create-space/stay-in-space.ts";
import { FirstSearch } from "./settings/first-search.tsx";

// Every view that the screens and shells make room for. They say when and where each is drawn; this
// file says what is drawn there. What most starts never show comes through `onDemand`.

// Screens and gates

export const CreateSpacePage = onDemand(
  async () => (await import("./create-space/create-space-page.tsx")).CreateSpacePage,
  stayInSpace,
);
/** In place of the form for a first space, and then over that space's shell. */
export const OnboardingSteps = onDemand(
  async () => (await import("./onboarding/onboarding-steps.tsx")).OnboardingSteps,
);

// The sidebar, and the workspace in a row beside it

const loadPanes = async () => {
  const [views] = await Promise.all([import("./panes/workspace-views.ts"), loadTabCode()]);
  return views;
};
/** They come together, so the note in the chat column speaks for all. */
const leaveNoteToChat = () => true;

export const Sidebar = onDemand(async () => (await loadPanes()).Sidebar, leaveNoteToChat);
export const ComputerModeSidebar = onDemand(async () => {
  const [{ ComputerModeSidebar }] = await Promise.all([
    import("./computer-mode/computer-mode-sidebar.tsx"),
    runtime.computerSettings.openPanel(),
  ]);
  return ComputerModeSidebar;
});
export const ChatPaneView = onDemand(async () => (await loadPanes()).ChatPaneView);
export const WorkPanes = onDemand(async () => (await loadPanes()).WorkPanes, leaveNoteToChat);
/** At the workspace's top right. */
export const PaneControls = onDemand(async () => (await loadPanes()).PaneControls, leaveNoteToChat);
/** In place of the panes. */
export const SettingsView = onDemand(
  async () => (await import("./settings/settings-page.tsx")).SettingsPage,
  undefined,
  FirstSearch,
);
/** In place of the panes. */
export const CustomizePanel = onDemand(
  async () => (await import("./customize/customize-panel.tsx")).CustomizePanel,
);
export const DockedTerminalPanel = onDemand(
  async () => (await import("../tabs/terminal/docked-terminal-panel.tsx")).DockedTerminalPanel,
);
/** At the window's bottom left. */
export const AnnouncementCards = onDemand(
  async () => (await import("./announcements/announcement-stack.tsx")).AnnouncementStack,
  () => true,
);

// Hosts, which bind keys or open panels and take no room

/** The keys of the window and of the tab switcher, in both shells. */
export const WindowShortcuts = onDemand(
  async () => (await loadPanes()).WindowShortcuts,
  leaveNoteToChat,
);
/** Only the desktop program hears of keys that are held. */
export const TabSwitcherHost = onDemand(
  async () => (await import("./tab-strip/tab-switcher-host.tsx")).TabSwitcherHost,
  () => true,
);
export { CommandPaletteHost, ShortcutPanelHost } from "./dialogs/palette-hosts.tsx";
/** Only a user opens these dialogs. */
export const ReportIssueHost = onDemand(
  async () => (await loadPanes()).ReportIssueHost,
  leaveNoteToChat,
);
export const TeammateDialogs = onDemand(
  async () => (await loadPanes()).TeammateDialogs,
  leaveNoteToChat,
);
/** Its code comes with the first page about automations, before anything opens it. */
export const AutomationModal = onDemand(
  async () => (await import("./automations/automation-modal.tsx")).AutomationModal,
  () => !runtime.automations.panel?.editor.isOpen,
);
export const BookmarkEditDialog = onDemand(
  async () => (await import("./dialogs/bookmark-edit-dialog.tsx")).BookmarkEditDialog,
);
export const LeftSavePrompt = onDemand(
  async () => (await import("../tabs/browser/browser-view.tsx")).LeftSavePrompt,
);
export const BrowserImportDialog = onDemand(
  async () => (await import("./dialogs/browser-import-dialog.tsx")).BrowserImportDialog,
);
