import { observer } from "mobx-react-lite";
import { getInlineOverlayBridge } from "#shared/runtime/overlay/inline-overlay-bridge.ts";
import { SidebarColumn } from "../sidebar/sidebar-column.tsx";
import { useFetchAhead } from "../use-fetch-ahead.ts";
import { DeviceTrees } from "./device-trees.tsx";
import { SpaceRow } from "./space-row.tsx";
import { TitleStrip } from "./title-strip.tsx";

/** The left column of a device that works as a computer: the space that it serves, and what runs on it. */
export const ComputerModeSidebar = observer(function ComputerModeSidebar() {
  // The list of what waits for a connection is asked for without one.
  useFetchAhead(preparePanels);
  return (
    <SidebarColumn>
      <TitleStrip />
      <SpaceRow />
      <DeviceTrees />
    </SidebarColumn>
  );
});

const preparePanels = () => getInlineOverlayBridge().prepareHost();
