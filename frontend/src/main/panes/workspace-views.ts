// The views of the workspace come in one download, so that sidebar and panes stand in the same frame.

import { installFrameFocusGuard } from "./frame-focus-guard.ts";

export { ReportIssueHost } from "../dialogs/report-issue-host.tsx";
export { TeammateDialogs } from "../dialogs/teammate-dialogs.tsx";
export { WindowShortcuts } from "../keyboard/window-shortcuts.ts";
export { Sidebar } from "../sidebar/sidebar.tsx";
export { ChatPaneView } from "./chat-pane-view.tsx";
export { PaneControls } from "./pane-controls.tsx";
export { WorkPanes } from "./work-panes.tsx";

// Nobody types a secret before them.
installFrameFocusGuard();
