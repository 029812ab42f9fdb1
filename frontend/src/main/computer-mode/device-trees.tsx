import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import { SidebarScroller } from "../../components/list/sidebar-scroller.ts";
import { GuidedRow } from "../../components/tree/section/tree-row.tsx";
import { TreeRowLabelText } from "../../components/tree/tree-row.tsx";
import { runtime } from "../../runtime.ts";

/** What this device still needs, and what runs on it. */
export const DeviceTrees = observer(function DeviceTrees() {
  const { computer, computerSettings } = runtime;
  const { panel } = computerSettings;
  const deviceId = computer.deviceComputerId;
  const card = panel?.card(deviceId ?? "");
  return (
    <SidebarScroller>
      <div>
        {panel && deviceId ? (
          card && null
        ) : (
          <GuidedRow lineLevels={[]} disabled>
            <TreeRowLabelText>{t`Loading sessions`}</TreeRowLabelText>
          </GuidedRow>
        )}
      </div>
    </SidebarScroller>
  );
});
