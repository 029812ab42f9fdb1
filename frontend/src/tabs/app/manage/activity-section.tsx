/*
 * Shows the publishing history of an app: the newest release, crashes, and earlier deploy jobs.
 * Shared helpers turn these different sources into the same title, detail and tone, which
 * StatusCard draws, with the buttons passed as its children. The newest job belongs to the release
 * card and the earlier ones to the list below, and JobButtons serves both. Clicks go to the app's
 * own objects, whose observable state renders the cards again.
 */
import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import type { ReactNode } from "react";
import styled from "styled-components";
import { crashCardsOf } from "#shared/runtime/apps/app-tab/live/crash-cards.ts";
import { releaseCardOf } from "#shared/runtime/apps/app-tab/live/release-card.ts";
import type { OpenApp } from "#shared/runtime/apps/app-tab/open-app.ts";
import {
  canDeployAgain,
  type DeployJob,
  deployJobSummary,
  deployJobTitle,
  deployJobTone,
} from "#shared/runtime/apps/app-tab/releases/deploy-job.ts";
import { runDraftAction } from "#shared/runtime/apps/app-tab/releases/draft-bar.ts";
import type { StatusTone } from "#shared/runtime/apps/app-tab/releases/status-tone.ts";
import { Button } from "../../../components/button/button.tsx";
import { ShowMoreButton } from "../../../components/form/show-more-list.tsx";
import { Card } from "../../../components/page/card.ts";
import { selectableTextStyle } from "../../../components/prose/selectable-text.ts";
import { fontSizes } from "../../../components/tokens/sizes.ts";
import { toneColor } from "../tone-color.ts";
import { CardFooter, CardGroup, CardHeaderRow, EmptyNotice } from "./card-parts.tsx";

const Dot = styled.span`
  flex: none;
  align-self: flex-start;
  width: 6px;
  height: 6px;
  margin-top: 7px;
  border-radius: 50%;
  forced-color-adjust: none;
`;

/**
 * The full basis claims a whole row for the output where the footer wraps, so the button goes
 * below it.
 */
const LastLines = styled.pre`
  flex: 1 1 100%;
  color: var(--text-secondary);
  font-family: var(--font-mono);
  font-size: ${fontSizes.small}px;
  white-space: pre-wrap;
  overflow-wrap: anywhere;
  ${selectableTextStyle}
`;

/** What is live, and how it has come to that. */
export const ActivitySection = observer(function ActivitySection({ app }: { app: OpenApp }) {
  // Crash cards are taken apart before the spread: id and lastLines are used here, and isRunning
  // is dropped because StatusCard has no such prop.
  const { earlier, hasMore, newest } = app.releases;
  // An empty list has two meanings: with a newest job there is merely nothing older, without one
  // nothing was published yet.
  const noneText = newest ? t`No earlier activity.` : t`No publishing activity yet.`;
  return (
    <>
      <ReleaseCard app={app} />
      {crashCardsOf(app).map(({ id, lastLines, isRunning: _, ...card }) => (
        <StatusCard key={id} {...card}>
          {lastLines && <LastLines>{lastLines}</LastLines>}
          <Button onClick={() => app.openLog({ logSourceId: id, follow: true })}>
            {t`Open output`}
          </Button>
        </StatusCard>
      ))}
      <CardGroup title={t`Previous versions`} subtitle={t`Earlier publishing activity.`}>
        {earlier.length === 0 && <EmptyNotice text={noneText} />}
        {earlier.map((job) => (
          <StatusCard
            key={job.id}
            title={deployJobTitle(job)}
            detail={deployJobSummary(job)}
            tone={deployJobTone(job)}
          >
            <JobButtons app={app} job={job} />
          </StatusCard>
        ))}
        {hasMore && (
          <ShowMoreButton onClick={() => app.releases.showMore()}>{t`Show 10 more`}</ShowMoreButton>
        )}
      </CardGroup>
    </>
  );
});

const ReleaseCard = observer(function ReleaseCard({ app }: { app: OpenApp }) {
  const { draft, live, releases } = app;
  const { newest } = releases;
  // In this state the changes are published but not yet released, and the Publish button runs the
  // "review-release" action.
  const isWaiting = draft.state.kind === "published-not-released";
  const publish = () => runDraftAction(app, "review-release");
  // Must be true whenever one of the buttons below shows. The fragment around them counts as a
  // child even when it renders nothing, so without this check StatusCard would draw an empty
  // footer.
  const hasActions = isWaiting || live.canPause || newest !== null;
  const card = releaseCardOf(app);
  return (
    <StatusCard {...card} isOutlined={card.tone === "neutral"}>
      {hasActions && (
        <>
          {isWaiting && <Button onClick={() => void publish()}>{t`Publish`}</Button>}
          {live.canPause && (
            <Button aria-disabled={live.isChangingPause} onClick={() => void live.togglePause()}>
              {live.isPaused ? t`Resume` : t`Pause`}
            </Button>
          )}
          {newest && <JobButtons app={app} job={newest} />}
        </>
      )}
    </StatusCard>
  );
});

/**
 * "Publish again" needs two things: no release is open, and canDeployAgain accepts the job. The
 * output can be opened for each job.
 */
const JobButtons = observer(function JobButtons({ app, job }: { app: OpenApp; job: DeployJob }) {
  const { data, draft, releases } = app;
  // A job without a commit hash holds null there, which is turned into undefined, as if the
  // argument were left out.
  const publishAgain = () => draft.deployAgain(job.id, job.publishedCommitHash ?? undefined);
  return (
    <>
      {!releases.open && canDeployAgain(job, data) && (
        <Button onClick={() => void publishAgain()}>{t`Publish again`}</Button>
      )}
      <Button onClick={() => draft.openLog(job.id)}>{t`Open output`}</Button>
    </>
  );
});

interface StatusCardProps {
  title: string;
  detail: string;
  tone: StatusTone;
  /**
   * Set by the release card for a neutral tone; cards that leave it out are filled.
   */
  isOutlined?: boolean;
  /** The buttons below. */
  children?: ReactNode;
}

/**
 * The title also names the group for screen readers, since the dot tells its tone by colour alone.
 * Without children there is no footer.
 */
function StatusCard({ title, detail, tone, isOutlined, children }: StatusCardProps) {
  return (
    <Card role="group" aria-label={title} $variant={isOutlined ? "outline" : "filled"}>
      <CardHeaderRow
        icon={<Dot style={{ background: toneColor(tone) }} />}
        title={title}
        subtitle={detail}
      />
      {children && <CardFooter>{children}</CardFooter>}
    </Card>
  );
}
