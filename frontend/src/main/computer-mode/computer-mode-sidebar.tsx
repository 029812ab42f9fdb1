import { SidebarColumn } from "../sidebar/sidebar-column.tsx";
import { DeviceTrees } from "./device-trees.tsx";
import { SpaceRow } from "./space-row.tsx";
import { TitleStrip } from "./title-strip.tsx";

/** The left column of a device that works as a computer: the space that it serves, and what runs on it. */
export function ComputerModeSidebar() {
  return (
    <SidebarColumn>
      <TitleStrip />
      <SpaceRow />
      <DeviceTrees />
    </SidebarColumn>
  );
}
