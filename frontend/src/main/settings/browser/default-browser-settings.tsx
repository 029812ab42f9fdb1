/*
 * Tells whether this is the system's default browser and offers to make it so, with a link to the
 * import below. Both come from the settings context: defaultBrowser supplies the state and takes
 * the request, and browserImport opens the same import as the section for it.
 */
import { t } from "@lingui/core/macro";
import { CheckCircleIcon } from "@phosphor-icons/react/CheckCircle";
import { observer } from "mobx-react-lite";
import styled from "styled-components";
import { Button } from "../../../components/button/button.tsx";
import { fontSizes, spacing } from "../../../components/tokens/sizes.ts";
import { Section } from "../section.tsx";
import { useBrowserSettings } from "./browser-settings-context.ts";
import { SectionButtons } from "./section-buttons.ts";

const Status = styled.span`
  display: inline-flex;
  align-items: center;
  gap: ${spacing.sm}px;
  padding: ${spacing.sm}px ${spacing.md}px;
  border-radius: 12px;
  background: var(--fill-subtle);
  color: var(--text-primary);
  font-size: ${fontSizes.small}px;

  svg {
    color: var(--success);
  }
`;

/**
 * A button that looks like a link, because it opens something within the app and has no address to
 * go to.
 */
const ImportLink = styled.button`
  justify-self: start;
  padding: 0;
  border: 0;
  background: none;
  color: var(--text-secondary);
  font-size: ${fontSizes.small}px;
  text-align: start;
  text-decoration: underline;
  text-underline-offset: 2px;

  &:hover,
  &:focus-visible {
    color: var(--text-primary);
  }
`;

/** Whether links in other programs open here. Draws nothing where the system can't be asked. */
export const DefaultBrowserSettings = observer(function DefaultBrowserSettings() {
  const { browserImport, defaultBrowser } = useBrowserSettings();
  if (!defaultBrowser.isAvailable) return null;
  // The click only sends the request and changes nothing here by itself. The button gives way to
  // the status once isDefault turns true in the store, so a refused request leaves the button in
  // place for another try.
  return (
    <Section
      title={t`Default browser`}
      description={t`Make Tovane handle links you open from other apps.`}
    >
      <SectionButtons>
        {defaultBrowser.isDefault ? (
          <Status>
            <CheckCircleIcon size={14} weight="fill" />
            {t`Tovane is your default browser`}
          </Status>
        ) : (
          <Button onClick={() => void defaultBrowser.requestDefault()}>
            {t`Make Tovane your default browser`}
          </Button>
        )}
      </SectionButtons>
      <ImportLink type="button" onClick={() => browserImport.open()}>
        {t`Import bookmarks, history, and passwords from another browser`}
      </ImportLink>
    </Section>
  );
});
