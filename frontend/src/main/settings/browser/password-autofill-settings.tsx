/*
 * Holds the switch for filling in saved logins and a button that opens the vault where they are
 * kept. The switch draws the value of the passwordFill store and asks that store to turn it over,
 * so the two can't drift apart. The vault button doesn't depend on the switch.
 */
import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import { OutlineButton } from "../../../components/button/button.tsx";
import { ToggleCardRow } from "../../../components/page/list-row.tsx";
import { Section } from "../section.tsx";
import { useBrowserSettings } from "./browser-settings-context.ts";
import { SectionButtons } from "./section-buttons.ts";

export const PasswordAutofillSettings = observer(function PasswordAutofillSettings() {
  const { panes, passwordFill } = useBrowserSettings();
  return (
    <Section
      title={t`Auto fill`}
      description={t`Saved logins are stored in your vault. Auto fill suggests them on sign-in pages and offers to save new ones.`}
    >
      <ToggleCardRow
        title={t`Enable auto fill`}
        on={passwordFill.enabled}
        onClick={() => passwordFill.toggleEnabled()}
      />
      <SectionButtons>
        <OutlineButton onClick={() => panes.navigation.openResource({ config: { type: "vault" } })}>
          {t`Open vault`}
        </OutlineButton>
      </SectionButtons>
    </Section>
  );
});
