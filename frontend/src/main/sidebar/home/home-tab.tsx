/*
 * Puts together the home tab: a header with a button for a new agent, and below it a scrolling
 * list with a card for a thread that needs the user, the agents and the connections. HomeTab reads
 * no state and only joins the two, while HomeTabList observes the home store and redraws when its
 * rows change. Clicks go straight to the runtime, which opens the thread or the screen asked for.
 * The connection rows are loaded on demand, apart from the rest of the tab.
 */
import { t } from "@lingui/core/macro";
import { PlusIcon } from "@phosphor-icons/react/Plus";
import { SlidersHorizontalIcon } from "@phosphor-icons/react/SlidersHorizontal";
import { observer } from "mobx-react-lite";
import styled from "styled-components";
import { ChromeIconButton } from "../../../components/button/chrome-icon-button.tsx";
import { SidebarScroller } from "../../../components/list/sidebar-scroller.ts";
import { onDemand } from "../../../components/on-demand.tsx";
import { tint } from "../../../components/tokens/colors.ts";
import { fontSizes, spacing } from "../../../components/tokens/sizes.ts";
import { OverlayTooltip } from "../../../components/tooltip/overlay-tooltip.tsx";
import { runtime } from "../../../runtime.ts";
import { HeaderButton, SidebarHeader } from "../header/sidebar-header.tsx";
import {
  leadingSize,
  RowButton,
  RowSubtitle,
  RowText,
  RowTitle,
  WordsRow,
} from "../two-line-row.ts";
import { AgentRow } from "./agent-row.tsx";

const Section = styled.section`
  display: flex;
  flex-direction: column;
  gap: ${spacing.xs}px;
  margin-bottom: ${spacing.md}px;
`;

/**
 * The height equals that of the 28px button in the second section, so both headings are equally
 * high with or without one.
 */
const Heading = styled.div`
  display: flex;
  align-items: center;
  justify-content: space-between;
  height: 28px;
  padding: 0 ${spacing.xs}px 0 ${spacing.md}px;
  color: var(--text-muted);

  h3 {
    font-size: ${fontSizes.small}px;
    font-weight: 500;
  }
`;

/**
 * Redefines --bg-hover for the card alone, so that a hover style reading it turns a stronger blue,
 * 0.22 against 0.14 at rest, and not the usual grey of a row.
 */
const NeedsYouCard = styled(RowButton)`
  --bg-hover: ${tint("--blue", 0.22)};
  margin-bottom: ${spacing.md}px;
  padding-left: ${spacing.lg}px;
  background: ${tint("--blue", 0.14)};
`;

/**
 * A circle of leadingSize, the size of an agent's avatar, so that it fills the same place in its
 * row.
 */
const EmptyFace = styled.span`
  display: grid;
  flex: none;
  place-items: center;
  width: ${leadingSize}px;
  height: ${leadingSize}px;
  border: 1px dashed var(--border-visible);
  border-radius: 50%;
  color: var(--text-muted);
`;

/** The catalogue comes with them. */
const ConnectionRows = onDemand(async () => (await import("./connection-rows.tsx")).ConnectionRows);

/**
 * Kept outside the components, so that the header and the list share one function that stays the
 * same between renders. The runtime is read at the click.
 */
const createAgent = () => runtime.agents.openCreate();
const manageConnections = () => runtime.customize.open("connections");

export function HomeTab() {
  const action = (
    <HeaderButton label={t`New agent`} onClick={createAgent}>
      <PlusIcon />
    </HeaderButton>
  );
  return (
    <>
      <SidebarHeader title={t`Home`} action={action} />
      <HomeTabList />
    </>
  );
}

const HomeTabList = observer(function HomeTabList() {
  const { home } = runtime.panes.sidebarPins.tabs;
  // Without needsYou the card is left out. The four fields of a row are passed singly, as the memo
  // of AgentRow compares them and a fresh row object would defeat it. The row for a new agent
  // stands after the loop, so it is there even when agentRows is empty.
  const { needsYou, agentRows } = home;
  return (
    <SidebarScroller>
      {needsYou && (
        <NeedsYouCard onClick={() => home.openThread(needsYou.thread)}>
          <RowText>
            <RowTitle data-unread>{needsYou.title}</RowTitle>
            <RowSubtitle>{needsYou.subtitle}</RowSubtitle>
          </RowText>
        </NeedsYouCard>
      )}
      <Section aria-label={t`Your agents`}>
        <Heading>
          <h3>{t`Your agents`}</h3>
        </Heading>
        {agentRows.map(({ agent, working, selected, main }) => (
          <AgentRow key={agent.id} {...{ agent, working, selected, main }} />
        ))}
        <WordsRow onClick={createAgent}>
          <EmptyFace>
            <PlusIcon size={16} />
          </EmptyFace>
          <RowText>
            <RowTitle>{t`New agent`}</RowTitle>
            <RowSubtitle>{t`Give a teammate a job to do`}</RowSubtitle>
          </RowText>
        </WordsRow>
      </Section>
      <Section aria-label={t`Connected`}>
        <Heading>
          <h3>{t`Connected`}</h3>
          <OverlayTooltip text={t`Manage connections`}>
            <ChromeIconButton
              $size={28}
              aria-label={t`Manage connections`}
              onClick={manageConnections}
            >
              <SlidersHorizontalIcon />
            </ChromeIconButton>
          </OverlayTooltip>
        </Heading>
        <ConnectionRows />
      </Section>
    </SidebarScroller>
  );
});
