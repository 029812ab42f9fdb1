/*
 * Draws a simple page for a tab: the title of its type, a card with what is known of it, and a
 * note that its view is not there yet. The facts are label and value pairs; those without a value
 * are dropped, and with none left the card goes too.
 */
import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import styled from "styled-components";
import { type PlaceholderTab, titleOfType } from "#shared/runtime/browser/placeholders/tab.ts";
import type { OpenTab } from "#shared/runtime/workspace/tabs/open-tab.ts";
import { Card } from "../../components/page/card.ts";
import { InfoCallout, InfoRow } from "../../components/page/info.tsx";
import { PageTitle } from "../../components/page/page-text.ts";
import { spacing } from "../../components/tokens/sizes.ts";

/**
 * Keeps the content at most 560 px wide: at 1000 px each side gets 500 - 280 = 220 px. Below 608
 * px the 24 px win.
 */
const Page = styled.div`
  display: grid;
  gap: ${spacing.xl}px;
  padding: 32px max(24px, 50% - 280px);
  overflow: auto;
`;

/** Names what a tab points to, while the view of its type is still to come. */
export const PlaceholderTabView = observer(function PlaceholderTabView({ tab }: { tab: OpenTab }) {
  const facts = factsOf(tab as PlaceholderTab).filter(([, value]) => value);
  return (
    <Page>
      <PageTitle>{titleOfType(tab.type)}</PageTitle>
      {facts.length > 0 && (
        <Card>
          {facts.map(([label, value]) => (
            <InfoRow key={label} label={label}>
              {value}
            </InfoRow>
          ))}
        </Card>
      )}
      <InfoCallout>{t`The view of this tab is not there yet.`}</InfoCallout>
    </Page>
  );
});

/**
 * Values may be missing here, since the caller filters them. The labels must differ, as they are
 * also the keys of the rows.
 */
function factsOf(tab: PlaceholderTab): [label: string, value: string | null | undefined][] {
  return [
    [t`Address`, tab.url],
    [t`Session`, tab.sessionId],
  ];
}
