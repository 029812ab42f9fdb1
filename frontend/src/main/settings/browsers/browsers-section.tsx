/*
 * Shows the cloud browsers of the space as a tree, once the data for it has been fetched. The
 * section's title and description are drawn at once, while the list below waits for the computer
 * settings panel to open and hand over its browsers.
 */
import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import styled from "styled-components";
import type { CloudBrowsers } from "#shared/runtime/computers/browsers/cloud-browsers.ts";
import { onDemand } from "../../../components/on-demand.tsx";
import { Card } from "../../../components/page/card.ts";
import { InfoCallout } from "../../../components/page/info.tsx";
import { spacing } from "../../../components/tokens/sizes.ts";
import { runtime } from "../../../runtime.ts";
import { Section } from "../section.tsx";
import { CloudProfileRows } from "./cloud-profile-rows.tsx";

const TreeCard = styled(Card)`
  padding: ${spacing.md}px;
`;

/** The browsers of the space that run in the cloud, with all that is open there. */
export function BrowsersSection() {
  return (
    <Section
      title={t`Browsers`}
      description={t`Cloud browsers for the real web. A profile keeps logins and cookies; its sessions and tabs show here while they run. Browsers running on one of your computers show under that computer.`}
    >
      <Profiles />
    </Section>
  );
}

/**
 * Made once for the module, not within BrowsersSection, where each draw would create a new
 * component and start the loading over. The loader's result is a component that already holds the
 * browsers, so ProfileList needn't deal with their absence.
 */
const Profiles = onDemand(async () => {
  const { cloudBrowsers } = await runtime.computerSettings.openPanel();
  return () => <ProfileList browsers={cloudBrowsers} />;
});

const ProfileList = observer(function ProfileList({ browsers }: { browsers: CloudBrowsers }) {
  const { profiles } = browsers;
  if (profiles.length === 0) {
    return (
      <InfoCallout>
        {t`This space doesn't have cloud browsers. The AI creates them when it browses the web.`}
      </InfoCallout>
    );
  }
  // The last profile is marked for the tree's lines: of three, that is the one at index 2.
  return (
    <TreeCard>
      {profiles.map((profile, index) => (
        <CloudProfileRows
          key={profile.id}
          browsers={browsers}
          profile={profile}
          isLast={index === profiles.length - 1}
        />
      ))}
    </TreeCard>
  );
});
