import { observer } from "mobx-react-lite";
import { runtime } from "../../runtime.ts";
import {
  ComputerModeSidebar,
  ShortcutPanelHost,
  TabSwitcherHost,
  WindowShortcuts,
  WorkPanes,
} from "../places.tsx";
import { ShellRow, ShellSession } from "./shell-session.tsx";

/** The window of a device that works as a computer of spaces, without a user. */
export const ComputerShell = observer(function ComputerShell() {
  const hasChrome = !runtime.frame.isFullScreen;
  return (
    <ShellSession>
      <WindowShortcuts />
      {runtime.tabs.switcherOpen && <TabSwitcherHost />}
      <ShellRow inert={runtime.panes.isCovered}>
        {hasChrome && <ComputerModeSidebar />}
        <WorkPanes />
        {hasChrome && <ShortcutPanelHost />}
      </ShellRow>
    </ShellSession>
  );
});
