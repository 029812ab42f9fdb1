import { observer } from "mobx-react-lite";
import styled from "styled-components";
import { preparePanels } from "#shared/runtime/ground/overlay/overlay-client.ts";
import { SidebarColumn } from "../sidebar/sidebar-column.tsx";
import { tabRing } from "../tab-ring.ts";
import { useFetchAhead } from "../use-fetch-ahead.ts";
import { DeviceTrees } from "./device-trees.tsx";
import { SpaceRow } from "./space-row.tsx";
import { TitleStrip } from "./title-strip.tsx";

const Content = styled.div`
  display: flex;
  flex: 1;
  flex-direction: column;
  min-height: 0;
`;

/** The left column of a device that works as a computer: the space that it serves, and what runs on it. */
export const ComputerModeSidebar = observer(function ComputerModeSidebar() {
  // The list of what waits for a connection is asked for without one.
  useFetchAhead(preparePanels);
  return (
    <SidebarColumn>
      {/* Without a palette, the keyboard has no other way to what it offers. */}
      <Content {...tabRing}>
        <TitleStrip />
        <SpaceRow />
        <DeviceTrees />
      </Content>
    </SidebarColumn>
  );
});
