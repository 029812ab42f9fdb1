/*
 * Draws the cards for the pages, processes and skills of an app out of the shared card parts. A
 * page card takes its facts from the `OpenApp`, while a process card gets a `ProcessCard` store
 * and hands it on to its buttons and its list of runs. State lives in those stores: clicks call
 * their methods, and the observers draw again when a field they have read changes. Runs are
 * followed for as long as the card of a triggered process is mounted, whether the list is folded
 * or not.
 */
import { t } from "@lingui/core/macro";
import { ArrowSquareOutIcon } from "@phosphor-icons/react/ArrowSquareOut";
import { BrainIcon } from "@phosphor-icons/react/Brain";
import { CaretRightIcon } from "@phosphor-icons/react/CaretRight";
import { CheckIcon } from "@phosphor-icons/react/Check";
import { ClockIcon } from "@phosphor-icons/react/Clock";
import { FileCodeIcon } from "@phosphor-icons/react/FileCode";
import { GearIcon } from "@phosphor-icons/react/Gear";
import { GitCommitIcon } from "@phosphor-icons/react/GitCommit";
import { GlobeIcon } from "@phosphor-icons/react/Globe";
import { LinkIcon } from "@phosphor-icons/react/Link";
import { LockIcon } from "@phosphor-icons/react/Lock";
import { MonitorIcon } from "@phosphor-icons/react/Monitor";
import { PencilSimpleIcon } from "@phosphor-icons/react/PencilSimple";
import { TerminalIcon } from "@phosphor-icons/react/Terminal";
import { observer } from "mobx-react-lite";
import { useEffect } from "react";
import styled from "styled-components";
import type { AppComponent } from "#shared/runtime/apps/app-tab/app-config.ts";
import type { OpenApp } from "#shared/runtime/apps/app-tab/open-app.ts";
import type { ProcessCard } from "#shared/runtime/apps/app-tab/process-card.ts";
import { scheduleText } from "#shared/runtime/apps/app-tab/schedule-text.ts";
import { Button } from "../../../components/button/button.tsx";
import { LoadingDots } from "../../../components/form/loading-dots.tsx";
import { Card, CardDivider, CardIcon } from "../../../components/page/card.ts";
import { cardPadding, fontSizes, spacing } from "../../../components/tokens/sizes.ts";
import { Tooltip } from "../../../components/tooltip/tooltip.tsx";
import { CardFooter, CardHeaderRow, Detail, Details } from "./card-parts.tsx";
import { ProcessRunsTable } from "./process-runs-table.tsx";
import { StateTile } from "./state-tile.tsx";

const SkillIcon = styled(CardIcon)`
  margin: 0;
`;

/**
 * A button with the look of a link, because the page is opened through a method call and there is
 * no `href` to follow.
 */
const PageLink = styled.button`
  padding: 0;
  border: 0;
  background: none;
  color: var(--blue);
  font: inherit;
  text-align: start;
  overflow-wrap: anywhere;

  &:is(:hover, :focus-visible) {
    text-decoration: underline;
  }
`;

const Runs = styled.div`
  padding: ${cardPadding};
  color: var(--text-secondary);
  font-size: ${fontSizes.small}px;
`;

/**
 * The look hangs on `aria-expanded` alone, so what is seen and what a screen reader says cannot
 * drift apart. Folded, the header drops its bottom margin, as nothing follows it.
 */
const RunsHeader = styled.button`
  display: flex;
  align-items: center;
  gap: ${spacing.sm}px;
  margin-bottom: ${spacing.md}px;
  padding: 0;
  border: none;
  background: none;
  color: inherit;
  font: inherit;
  font-weight: 600;

  &[aria-expanded="true"] svg {
    transform: rotate(90deg);
  }

  &[aria-expanded="false"] {
    margin-bottom: 0;
  }
`;

/**
 * The URL row falls back in order: a live URL as a link, then the words for a local preview, then
 * those for no deployment, and just the last is muted. The commit row is left out without a hash;
 * otherwise the first eight characters are shown, so "0123456789abcdef" reads "01234567".
 */
export const PageCard = observer(function PageCard(props: { app: OpenApp; page: AppComponent }) {
  const { app, page } = props;
  const { data, details, live, preview, releases } = app;
  // True while a release is open or when the newest one has failed. The footer button then
  // disappears even if a live URL exists, but the link in the URL row stays.
  const hasNewerTry = releases.open !== null || releases.newest?.status === "failed";
  // Without a row for the page, or without an observed state in it, this ends as an empty string,
  // which `pageStateText` words as not available yet.
  const state = String((details.uiRow && data.newest(details.uiRow, "observed_state")) ?? "");
  return (
    <Card role="group" aria-label={page.name}>
      <CardHeaderRow
        icon={
          <StateTile accent="--blue" state={state} label={pageStateText(state)}>
            <MonitorIcon size={16} />
          </StateTile>
        }
        title={page.name}
        subtitle={t`User interface`}
      />
      <CardDivider />
      <Details>
        {page.path && (
          <Detail icon={<FileCodeIcon />} name={t`Entry point`} isCode>
            {page.path}
          </Detail>
        )}
        <Detail icon={<LinkIcon />} name={t`URL`} isMuted={!live.url && !preview.url}>
          {live.url ? (
            <PageLink type="button" onClick={() => live.open()}>
              {live.url}
            </PageLink>
          ) : preview.url ? (
            t`Local preview`
          ) : (
            t`Not deployed`
          )}
        </Detail>
        {data.commitHash && (
          <Detail icon={<GitCommitIcon />} name={t({ message: "Commit", context: "noun" })} isCode>
            {data.commitHash.slice(0, 8)}
          </Detail>
        )}
        <Detail icon={live.isPublic ? <GlobeIcon /> : <LockIcon />} name={t`Access`}>
          {live.isPublic ? t`Public` : t`Private`}
        </Detail>
      </Details>
      {live.url && !hasNewerTry && (
        <CardFooter>
          <Button left={<ArrowSquareOutIcon />} onClick={() => live.open()}>
            {t`Open in browser`}
          </Button>
        </CardFooter>
      )}
    </Card>
  );
});

/**
 * The last line catches every state that isn't named above it, including an empty one, so an
 * unfamiliar state reads as unavailable and not as live.
 */
function pageStateText(state: string): string {
  if (state === "running") return t`This app screen is live.`;
  if (state === "starting" || state === "installing") return t`This app screen is opening.`;
  return t`This app screen is not available yet.`;
}

/**
 * The divider and the detail list share one condition, so a background process without a path
 * shows its header alone. Trigger names serve as React keys and must differ within a card. A
 * trigger of a kind other than "webhook" is shown as a schedule, and a missing path or schedule as
 * a dash.
 */
export const ProcessCardView = observer(function ProcessCardView({ card }: { card: ProcessCard }) {
  const { component, isTriggered, name, status, statusTooltip, triggers } = card;
  return (
    <Card role="group" aria-label={name}>
      <CardHeaderRow
        icon={
          <StateTile
            accent={isTriggered ? "--orange" : "--blue"}
            state={status}
            label={statusTooltip}
          >
            <GearIcon size={16} />
          </StateTile>
        }
        title={name}
        subtitle={isTriggered ? t`Triggered process` : t`Background process`}
        actions={<ProcessButtons card={card} />}
      />
      {(component?.path || isTriggered) && <CardDivider />}
      {(component?.path || isTriggered) && (
        <Details>
          {component?.path && (
            <Detail icon={<FileCodeIcon />} name={t`Entry point`} isCode>
              {component.path}
            </Detail>
          )}
          {triggers.map((trigger) =>
            trigger.kind === "webhook" ? (
              <Detail key={trigger.name} icon={<LinkIcon />} name={t`Webhook`} isCode>
                {trigger.path ?? "—"}
              </Detail>
            ) : (
              <Detail key={trigger.name} icon={<ClockIcon />} name={t`Schedule`}>
                {trigger.schedule ? scheduleText(trigger.schedule) : "—"}
              </Detail>
            ),
          )}
        </Details>
      )}
      {isTriggered && <ProcessRuns card={card} />}
    </Card>
  );
});

/**
 * The two buttons appear independently of each other. `isUrlCopied` switches icon, label and
 * tooltip together, and as it belongs to the store, the store also decides when the button returns
 * to its first wording.
 */
const ProcessButtons = observer(function ProcessButtons({ card }: { card: ProcessCard }) {
  const { hasLog, hasUrl, isUrlCopied, logTooltip } = card;
  return (
    <>
      {hasLog && (
        <Tooltip content={logTooltip}>
          <Button left={<TerminalIcon />} onClick={() => card.openLog()}>
            {t`View logs`}
          </Button>
        </Tooltip>
      )}
      {hasUrl && (
        <Tooltip content={isUrlCopied ? t`Copied.` : t`Copy the link for this process.`}>
          <Button
            left={isUrlCopied ? <CheckIcon /> : <LinkIcon />}
            onClick={() => void card.copyUrl()}
          >
            {isUrlCopied ? t`Copied` : t`Copy URL`}
          </Button>
        </Tooltip>
      )}
    </>
  );
});

const ProcessRuns = observer(function ProcessRuns({ card }: { card: ProcessCard }) {
  // What `followRuns` returns becomes the cleanup of the effect, so it runs on unmount and before
  // another card is followed. Without `card` as a dependency, a changed prop would leave the old
  // card followed.
  useEffect(() => card.followRuns(), [card]);
  return (
    <>
      <CardDivider />
      <Runs>
        <RunsHeader type="button" aria-expanded={card.runsOpen} onClick={() => card.toggleRuns()}>
          <CaretRightIcon size={12} />
          {t`Runs`}
        </RunsHeader>
        {card.runsOpen && <RunList card={card} />}
      </Runs>
    </>
  );
});

/**
 * Runs that are already there win over the loading flag, so loading again doesn't replace a filled
 * table with dots. The words for no runs need an empty list and no loading in progress.
 */
const RunList = observer(function RunList({ card }: { card: ProcessCard }) {
  if (card.runs.length > 0) return <ProcessRunsTable card={card} />;
  return card.runsLoading ? <LoadingDots>{t`Loading`}</LoadingDots> : t`No runs yet`;
});

export function SkillCard({ app, skill }: { app: OpenApp; skill: AppComponent }) {
  // Held in a constant so that the check for a path still counts inside the click handler, where
  // TypeScript would not keep the narrowing of `skill.path`. Without a path there is no Edit
  // button.
  const { path } = skill;
  return (
    <Card role="group" aria-label={skill.name}>
      <CardHeaderRow
        icon={
          <SkillIcon>
            <BrainIcon size={16} />
          </SkillIcon>
        }
        title={skill.name}
        subtitle={t`Always active`}
        actions={
          path && (
            <Button left={<PencilSimpleIcon />} onClick={() => app.openFile(path)}>
              {t`Edit`}
            </Button>
          )
        }
      />
    </Card>
  );
}
