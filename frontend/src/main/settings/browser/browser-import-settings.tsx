/*
 * Offers a button that opens the import of data from another browser. The work itself belongs to
 * the browserImport store, so nothing here follows its progress or result.
 */
import { t } from "@lingui/core/macro";
import { PrimaryButton } from "../../../components/button/button.tsx";
import { Section } from "../section.tsx";
import { useBrowserSettings } from "./browser-settings-context.ts";
import { SectionButtons } from "./section-buttons.ts";

export function BrowserImportSettings() {
  const { browserImport } = useBrowserSettings();
  return (
    <Section
      title={t`Import data`}
      description={t`Import bookmarks, history, passwords, and more from another browser.`}
    >
      <SectionButtons>
        <PrimaryButton onClick={() => browserImport.open()}>{t`Import browser data`}</PrimaryButton>
      </SectionButtons>
    </Section>
  );
}
