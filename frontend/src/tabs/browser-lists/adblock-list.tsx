/*
 * Draws the page of the ad blocker: its switch, the sites where it was active lately and the sites
 * that are exempt from it. All of it comes from the one `adblock` store of the browser runtime,
 * and each button calls back into that store, whose change redraws the page. Both lists are built
 * from the same group and row, and both change the allowlist through the same toggle.
 */
import { t } from "@lingui/core/macro";
import { ShieldIcon } from "@phosphor-icons/react/Shield";
import { ShieldCheckIcon } from "@phosphor-icons/react/ShieldCheck";
import { observer } from "mobx-react-lite";
import type { ReactNode } from "react";
import styled from "styled-components";
import type { AdblockActivityEntry } from "#shared/runtime/browser/adblock/adblock-store.ts";
import { OutlineButton } from "../../components/button/button.tsx";
import { PassingButton } from "../../components/button/passing-button.tsx";
import { Card, PlainCardRow } from "../../components/page/card.ts";
import { InfoCallout } from "../../components/page/info.tsx";
import { ListRowSubtitle, ListRowText, ListRowTitle } from "../../components/page/list-row.tsx";
import { PageDescription, PageTitle, SectionHeading } from "../../components/page/page-text.ts";
import { spacing } from "../../components/tokens/sizes.ts";
import { runtime } from "../../runtime.ts";
import { TitleRow } from "./list-page.tsx";
import { lastSeenText } from "./row-texts.ts";

/**
 * Keeps the content at most 880px wide and centred: at 1200px the side padding is 600 - 440 =
 * 160px. Below 928px the 24px minimum takes over.
 */
const Page = styled.section`
  display: flex;
  flex: 1;
  flex-direction: column;
  gap: 28px;
  min-height: 0;
  padding: 32px max(24px, 50% - 440px);
  overflow-y: auto;
`;

const Group = styled.section`
  display: grid;
  flex: none;
  grid-template-columns: minmax(0, 1fr);
  gap: ${spacing.lg}px;
`;

/**
 * The border is drawn just between neighbours, so the first row has none against the edge of the
 * card.
 */
const Row = styled(PlainCardRow)`
  align-items: center;

  & + & {
    border-top: 1px solid var(--border);
  }
`;

export const AdblockList = observer(function AdblockList() {
  const { adblock } = runtime.browser;
  // Without an ad blocker in this runtime the tab stays empty.
  if (!adblock) return null;
  const { enabled, recentActivity, sortedAllowlist, totalActivitySites } = adblock;
  // Returns a handler for one host, so `toggle(host)` in the markup calls nothing yet. Since the
  // store toggles, the same handler serves "Allow", "Block again" and "Remove"; the label alone
  // tells which way it goes.
  const toggle = (hostname: string) => () => adblock.toggleAllowlist(hostname);
  // A local of its own because the Lingui macro takes the placeholder's name from it. With 3 hosts
  // the heading reads "Allowed sites (3)", with none the number is left out.
  const allowed = sortedAllowlist.length;
  return (
    <Page aria-label={t`Ad blocker`} data-allow-shell-tab-focus="true">
      <header>
        <TitleRow>
          <PageTitle>{t`Ad blocker`}</PageTitle>
          <OutlineButton
            left={enabled ? <ShieldCheckIcon size={14} /> : <ShieldIcon size={14} />}
            onClick={() => adblock.toggle()}
          >
            {enabled ? t`Turn off` : t`Turn on`}
          </OutlineButton>
          {totalActivitySites > 0 && (
            <PassingButton
              onClick={() => adblock.clearActivity()}
            >{t`Clear activity`}</PassingButton>
          )}
        </TitleRow>
        <PageDescription>
          {t`Block ads, trackers, and unwanted content while browsing.`}
        </PageDescription>
      </header>
      <HostGroup title={t`Recent activity`} empty={t`No adblock activity yet.`}>
        {recentActivity.map((site) => (
          <HostRow
            key={site.hostname}
            name={site.title}
            detail={activityText(site)}
            action={site.allowlisted ? t`Block again` : t`Allow`}
            onAction={toggle(site.hostname)}
          />
        ))}
      </HostGroup>
      <HostGroup
        title={allowed > 0 ? t`Allowed sites (${allowed})` : t`Allowed sites`}
        empty={t`No allowed sites.`}
      >
        {sortedAllowlist.map((host) => (
          <HostRow key={host} name={host} action={t`Remove`} onAction={toggle(host)} />
        ))}
      </HostGroup>
    </Page>
  );
});

interface HostGroupProps {
  title: string;
  empty: string;
  /**
   * Has to be an array, as its length decides between the card and the empty text. The callers
   * pass the result of one `map` as the sole child.
   */
  children: readonly ReactNode[];
}

function HostGroup({ title, empty, children }: HostGroupProps) {
  return (
    <Group aria-label={title}>
      <SectionHeading>{title}</SectionHeading>
      {children.length > 0 ? <Card>{children}</Card> : <InfoCallout>{empty}</InfoCallout>}
    </Group>
  );
}

interface HostRowProps {
  name: string;
  /**
   * Allowed sites have none, and their row then shows the name alone.
   */
  detail?: string;
  action: string;
  onAction(): void;
}

function HostRow({ name, detail, action, onAction }: HostRowProps) {
  return (
    <Row role="group" aria-label={name}>
      <ListRowText>
        <ListRowTitle>{name}</ListRowTitle>
        {detail && <ListRowSubtitle>{detail}</ListRowSubtitle>}
      </ListRowText>
      <PassingButton next="button" onClick={onAction}>
        {action}
      </PassingButton>
    </Row>
  );
}

/**
 * A site can be listed with nothing counted as blocked. Then the text says that page elements were
 * hidden instead of showing "0 blocked"; a count of 12 gives "12 blocked" after the time.
 */
function activityText({ blockedCount, lastSeenAt }: AdblockActivityEntry): string {
  const seen = lastSeenText(lastSeenAt);
  return blockedCount > 0
    ? t`${seen} · ${blockedCount} blocked`
    : t`${seen} · page elements hidden`;
}
