/*
 * Shows the switch for the ad blocker and, where such a tab can be opened, a button that leads to
 * its own page. The state comes from the stores in the settings context, and the switch is drawn
 * from the store's value.
 */
import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import { OutlineButton } from "../../../components/button/button.tsx";
import { ToggleCardRow } from "../../../components/page/list-row.tsx";
import { Section } from "../section.tsx";
import { useBrowserSettings } from "./browser-settings-context.ts";
import { SectionButtons } from "./section-buttons.ts";

export const AdblockSettings = observer(function AdblockSettings() {
  const stores = useBrowserSettings();
  const { adblock } = stores.browser;
  // Without an ad blocker store there is nothing to switch, so the whole section is left out.
  if (!adblock) return null;
  const openAdblock = () =>
    stores.panes.navigation.openResource({ config: { type: "browser-adblock" } });
  return (
    <Section
      title={t`Ad blocker`}
      description={t`Block ads, trackers, and unwanted content while browsing.`}
    >
      <ToggleCardRow
        title={t`Block ads and trackers`}
        on={adblock.enabled}
        onClick={() => adblock.toggle()}
      />
      {stores.canOpenTab("browser-adblock") && (
        <SectionButtons>
          <OutlineButton onClick={openAdblock}>{t`Open ad blocker`}</OutlineButton>
        </SectionButtons>
      )}
    </Section>
  );
});
