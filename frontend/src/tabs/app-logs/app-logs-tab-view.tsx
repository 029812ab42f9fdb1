/*
 * Shows the output of a process or a run as a list that grows while it is watched. AppLogsTabView
 * opens the tab's log and streams it while the tab is shown; LogPage draws any object that has the
 * AppLogs fields. The lines pass through a deferred copy into blocks of up to a hundred, and
 * blocks and lines are both memoized, so that a new line costs little in a long log. The list
 * stays at its end until the user scrolls away from it, and goes to the active match of a search.
 */
import { t } from "@lingui/core/macro";
import { compareShallow } from "mobx";
import { observer } from "mobx-react-lite";
import { memo, useDeferredValue, useEffect, useLayoutEffect, useRef } from "react";
import styled from "styled-components";
import { formatExactClockTime } from "#shared/locale/date-texts.ts";
import { AppLog, type ShownLogLine } from "#shared/runtime/apps/app-tab/logs/app-log.ts";
import type { AppLogsTab } from "#shared/runtime/apps/app-tab/logs/app-logs-tab.ts";
import { useFindBar } from "../../components/find/use-find-bar.ts";
import { LoadingDots } from "../../components/form/loading-dots.tsx";
import { selectableTextStyle } from "../../components/prose/selectable-text.ts";
import { StateDot } from "../../components/status/state-dot.tsx";
import { tint } from "../../components/tokens/colors.ts";
import { oneLine } from "../../components/tokens/one-line.ts";
import { fontSizes, spacing } from "../../components/tokens/sizes.ts";
import { runtime } from "../../runtime.ts";

/** So near its end, the list follows new lines. */
const endDistancePx = 30;

/** Drawn together. */
const blockLines = 100;

const Page = styled.div`
  display: flex;
  flex: 1;
  flex-direction: column;
  min-height: 0;
`;

const Scroller = styled.div`
  flex: 1;
  min-height: 0;
  overflow: auto;
  background: var(--bg-main);
`;

/** Each block of lines is a layer of its own, which would lie above it. */
const Header = styled.header`
  position: sticky;
  z-index: 1;
  top: 0;
  display: flex;
  align-items: center;
  gap: ${spacing.md}px;
  padding: ${spacing.lg}px ${spacing.xl}px;
  border-bottom: 1px solid var(--border);
  background: inherit;
  font-size: ${fontSizes.body}px;
`;

const Title = styled.h2`
  font-size: inherit;
  font-weight: 600;
  ${oneLine}
`;

const Started = styled.span`
  flex: none;
  margin-left: auto;
  color: var(--text-muted);
  font-size: ${fontSizes.small}px;
`;

/**
 * Worked out in pixels because LogBlock multiplies the same number to estimate its height; the
 * style and the estimate must not drift apart.
 */
const lineHeightPx = fontSizes.small * 1.5;

/** Its lines are plain elements: thousands may come at once. */
const Lines = styled.div`
  padding: ${spacing.md}px 0;
  font-size: ${fontSizes.small}px;
  line-height: ${lineHeightPx}px;
  ${selectableTextStyle}

  * {
    font-family: var(--font-mono);
  }

  [data-block] {
    content-visibility: auto;
  }

  [data-stream] {
    display: flex;
    gap: ${spacing.lg}px;
    padding: 0 ${spacing.xl}px;
  }

  [data-stream="stderr"] {
    color: var(--error);
  }

  [data-find-match] {
    background: ${tint("--warning", 0.18)};
  }

  [data-find-match="active"] {
    background: ${tint("--warning", 0.45)};
  }

  time {
    flex: none;
    color: var(--text-muted);
  }

  time + span {
    min-width: 0;
    white-space: pre-wrap;
    overflow-wrap: anywhere;
  }
`;

const Notice = styled.div`
  padding: 0 ${spacing.xl}px;
  color: var(--text-muted);
`;

/** The output of an app's process or of a deployment, as the view reads it. */
export type AppLogs = Pick<
  AppLog,
  | "title"
  | "follow"
  | "connected"
  | "streamEnded"
  | "failure"
  | "runStatus"
  | "startedAt"
  | "displayLines"
>;

/** It is read while the user sees it: the service sends anew what has come meanwhile. */
export const AppLogsTabView = observer(function AppLogsTabView({ tab }: { tab: AppLogsTab }) {
  const { panes } = runtime;
  const page = useRef<HTMLDivElement>(null);
  const isShown = panes.isTabShown(tab.id);
  // A function and not a value, so that the find bar gets the current answer whenever it asks.
  const takesKeys = () => panes.isActivePaneTab(tab.id) && panes.isTabShown(tab.id);
  useFindBar(tab, { boxRef: page, name: t`Find in log`, takesKeys, isShown });
  const { log } = tab;
  useLayoutEffect(() => tab.open(AppLog), [tab]);
  // Streams only while the tab is shown and has a log. The cleanup stops the log that this run
  // started, even if the tab has another one by then.
  useEffect(() => {
    if (!isShown || !log) return;
    log.startLiveStream();
    return () => log.stopLiveStream();
  }, [log, isShown]);
  return <Page ref={page}>{log && <LogPage log={log} />}</Page>;
});

export const LogPage = observer(function LogPage({ log }: { log: AppLogs }) {
  const { displayLines } = log;
  const scroller = useRef<HTMLDivElement>(null);
  const sheet = useRef<HTMLDivElement>(null);
  // True at first, so that a log opens at its newest line. It is a ref because scrolling changes
  // it often and nothing drawn depends on it.
  const isAtEnd = useRef(true);
  // React draws thousands of lines piece by piece, and keeps answering the user.
  const lines = useDeferredValue(displayLines);
  // Taken from the deferred lines, so the matching element is drawn by the time the effect below
  // looks for it. As a plain number it stays equal when more lines arrive, and the view is not
  // pulled back to the match each time.
  const activeLine = lines.find(({ activeFindMatch }) => activeFindMatch)?.number;

  // Watches the box as well as its content, since the end moves when the tab is resized, when
  // lines come in, and when a block gets its real height in place of the estimate. The browser
  // cuts scrollTop down to the largest possible value, so the full scrollHeight leads to the end.
  useLayoutEffect(() => {
    const sizes = new ResizeObserver(() => {
      const element = scroller.current;
      if (element && isAtEnd.current) element.scrollTop = element.scrollHeight;
    });
    for (const { current } of [scroller, sheet]) if (current) sizes.observe(current);
    return () => sizes.disconnect();
  }, []);

  // With no active match the scroll position is left alone. A jump to a match far from the end
  // fires onScroll, which clears isAtEnd, so that new lines don't drag the view away from the
  // match.
  useLayoutEffect(() => {
    if (activeLine === undefined) return;
    const line = scroller.current?.querySelector("[data-find-match=active]");
    line?.scrollIntoView({ block: "center" });
  }, [activeLine]);

  return (
    <Scroller
      ref={scroller}
      data-app-logs
      onScroll={({ currentTarget: { scrollHeight, scrollTop, clientHeight } }) => {
        // With a scrollHeight of 2000 and a clientHeight of 600, a scrollTop of 1380 leaves 20px
        // and the list goes on following; at 1300 it leaves 100px and the list stays put.
        isAtEnd.current = scrollHeight - scrollTop - clientHeight < endDistancePx;
      }}
    >
      <LogHeader log={log} />
      <Lines ref={sheet}>
        {displayLines.length === 0 && <NoLines log={log} />}
        {blocksOf(lines).map((block) => (
          <LogBlock key={block.number} lines={block.lines} />
        ))}
      </Lines>
    </Scroller>
  );
});

/**
 * Groups by the line's own number and not by its place in the array, so lines keep their block and
 * its key even if earlier ones are no longer in the list. The lines must come in ascending order:
 * only the last block is compared, and a block number that came back later would give two blocks
 * the same key.
 */
function blocksOf(lines: readonly ShownLogLine[]) {
  const blocks: { number: number; lines: ShownLogLine[] }[] = [];
  for (const line of lines) {
    const number = Math.floor(line.number / blockLines);
    const last = blocks.at(-1);
    if (last?.number === number) last.lines.push(line);
    else blocks.push({ number, lines: [line] });
  }
  // These arrays are new at every call, so LogBlock compares their items instead: a block that
  // holds the same line objects as before isn't drawn again.
  return blocks;
}

/** The browser lays out only those in view, and a new line draws no other block than its own. */
const LogBlock = memo(
  function LogBlock({ lines }: { lines: readonly ShownLogLine[] }) {
    // A size for a block that has not been laid out yet, which keeps the scrollbar steady. It
    // counts one row for each line, so wrapped lines make the real block taller; with auto, the
    // browser then remembers the height it has seen.
    const height = `auto ${lines.length * lineHeightPx}px`;
    return (
      <div data-block style={{ containIntrinsicHeight: height }}>
        {lines.map((line) => (
          <LogLine {...line} key={line.number} />
        ))}
      </div>
    );
  },
  (before, after) => compareShallow(before.lines, after.lines),
);

/** Told all that it shows, so that a new line draws itself alone. */
const LogLine = memo(function LogLine(line: ShownLogLine) {
  const { stream, timestamp, message, hasFindMatch, activeFindMatch } = line;
  // The active match is tested first, as it may carry both flags. For undefined React leaves the
  // attribute out, and the styles for matches don't apply.
  const match = activeFindMatch ? "active" : hasFindMatch ? "other" : undefined;
  return (
    <div data-stream={stream} data-find-match={match}>
      <time>{formatExactClockTime(timestamp)}</time>
      <span>{message}</span>
    </div>
  );
});

const LogHeader = observer(function LogHeader({ log }: { log: AppLogs }) {
  const { text, color, pulses } = statusOf(log);
  const time = formatExactClockTime(log.startedAt);
  return (
    <Header>
      <StateDot color={color} label={text} pulses={pulses} />
      <Title>{log.title}</Title>
      {log.startedAt > 0 && <Started>{t`Started ${time}`}</Started>}
    </Header>
  );
});

interface Status {
  text: string;
  color: string;
  pulses?: boolean;
}

/**
 * The first case that holds wins. A failure comes before everything, a followed log then tells of
 * its stream, and runStatus counts only for a log that isn't followed. A followed log with
 * connected false and streamEnded true reads "Stream ended", even if its runStatus is "error".
 */
function statusOf({ failure, follow, connected, streamEnded, runStatus }: AppLogs): Status {
  const muted = "var(--text-muted)";
  if (failure) return { text: failure, color: muted };
  if (follow) {
    if (connected) {
      return { text: t`Live stream connected`, color: "var(--warning)", pulses: true };
    }
    return { text: streamEnded ? t`Stream ended` : t`Connecting`, color: muted };
  }
  switch (runStatus) {
    case "success":
      return { text: t`Succeeded`, color: "var(--success)" };
    case "error":
      return { text: t`Failed`, color: "var(--error)" };
    case "running":
      return { text: t`In progress`, color: "var(--warning)" };
    case "interrupted":
      return { text: t`Interrupted`, color: muted };
    default:
      return { text: t({ message: "Run", context: "noun" }), color: muted };
  }
}

const NoLines = observer(function NoLines({ log }: { log: AppLogs }) {
  const { failure, follow, connected, streamEnded } = log;
  if (failure) return <Notice>{failure}</Notice>;
  // A followed log that is connected counts as waiting, even with streamEnded set. Without follow,
  // an ended stream is enough to say that there is no output.
  if (streamEnded && !(follow && connected)) {
    return <Notice>{follow ? t`Process is not running` : t`No output recorded`}</Notice>;
  }
  const text = follow ? (connected ? t`Waiting for output` : t`Connecting`) : t`Loading`;
  return (
    <Notice>
      <LoadingDots>{text}</LoadingDots>
    </Notice>
  );
});
