/*
 * Shows the setup and activity trees of the device's own card in the sidebar, or a single disabled
 * row while that card is still awaited. It reads its state from the shared runtime and, as an
 * observer, renders again when that changes.
 */
import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import { SidebarScroller } from "../../components/list/sidebar-scroller.ts";
import { ActivityTreeSection } from "../../components/tree/computer/activity-tree-section.tsx";
import { SetupTreeSection } from "../../components/tree/computer/setup-tree-section.tsx";
import { GuidedRow } from "../../components/tree/section/tree-row.tsx";
import { TreeRowLabelText } from "../../components/tree/tree-row.tsx";
import { runtime } from "../../runtime.ts";

/** What this device still needs, and what runs on it. */
export const DeviceTrees = observer(function DeviceTrees() {
  const { computer, computerSettings, syncStatus } = runtime;
  const deviceId = computer.deviceComputerId;
  const { panel } = computerSettings;
  const card = deviceId && panel?.card(deviceId);
  // Tells waiting from a settled answer: once the id, the panel and the settings are there but no
  // card is, neither the row nor the trees appear.
  const isLoading = !deviceId || !panel || !computerSettings.isRead;
  // Changes only the wording of the waiting row. A card that is already there stays visible during
  // an outage.
  const isCutOff = syncStatus.downloadError !== null || syncStatus.connectionOutageConfirmed;
  return (
    <SidebarScroller>
      <div>
        {!card && isLoading && (
          <GuidedRow lineLevels={[]} disabled>
            <TreeRowLabelText>
              {isCutOff ? t`Not connected to server` : t`Loading sessions`}
            </TreeRowLabelText>
          </GuidedRow>
        )}
        {card && (
          <>
            {card.showSection("setup") && <SetupTreeSection card={card} />}
            <ActivityTreeSection card={card} place="sidebar" />
          </>
        )}
      </div>
    </SidebarScroller>
  );
});
