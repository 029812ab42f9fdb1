/*
 * Lists the runs of one process in a table with start time, computer, duration and trigger. The
 * rows come from the `ProcessCard`, which also receives the click that opens a run, while computer
 * names are looked up in the app-wide `runtime`. Each row observes its own run, so a change in one
 * needn't redraw the others.
 */
import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import styled from "styled-components";
import { formatRunTime } from "#shared/locale/date-texts.ts";
import { unitFormat } from "#shared/locale/durations.ts";
import type { ProcessCard } from "#shared/runtime/apps/app-tab/process-card.ts";
import {
  type ProcessRun,
  runStatusText,
  runTriggerText,
} from "#shared/runtime/apps/app-tab/process-runs.ts";
import { ComputerIcon } from "../../../components/icon/computer-icon.tsx";
import { StateDot } from "../../../components/status/state-dot.tsx";
import { fontSizes, spacing } from "../../../components/tokens/sizes.ts";
import { runtime } from "../../../runtime.ts";
import { stateColor } from "./state-tile.tsx";

/**
 * Cells don't wrap, so on a narrow card the table scrolls sideways in here and doesn't widen the
 * card.
 */
const Scroller = styled.div`
  overflow-x: auto;
`;

/** In seconds. */
const formatDuration = unitFormat("second", 1);

const Table = styled.table`
  width: 100%;
  border-collapse: collapse;
  font-size: ${fontSizes.small}px;
  white-space: nowrap;

  :is(th, td) {
    padding: ${spacing.field}px 0 ${spacing.field}px ${spacing.xl}px;
    text-align: right;

    &:first-child {
      padding-left: 0;
      text-align: left;
    }
  }

  th {
    color: var(--text-muted);
    font-size: 11px;
    font-weight: 500;
    text-transform: uppercase;
  }

  tbody tr:hover {
    background: var(--bg-hover);
  }
`;

/**
 * Has no click handler: its click bubbles up to the row, which opens the run. Being a real button,
 * it lets the keyboard reach a row and set off the same click.
 */
const OpenButton = styled.button`
  display: inline-flex;
  align-items: center;
  gap: ${spacing.md}px;
  padding: 0;
  border: none;
  background: none;
  color: inherit;
  font: inherit;
`;

const Computer = styled.span`
  display: inline-flex;
  align-items: center;
  gap: ${spacing.sm}px;
`;

/** The runs of a process; a click opens what one has written. */
export const ProcessRunsTable = observer(function ProcessRunsTable(props: { card: ProcessCard }) {
  // The key of a row is the run's id or, if that is empty, its start time, so runs without an id
  // must differ in when they started.
  const { card } = props;
  return (
    <Scroller>
      <Table>
        <thead>
          <tr>
            <th>{t`Time`}</th>
            <th>{t`Ran on`}</th>
            <th>{t`Duration`}</th>
            <th>{t`Trigger`}</th>
          </tr>
        </thead>
        <tbody>
          {card.runs.map((run) => (
            <RunRow key={run.id || run.startedAt} card={card} run={run} />
          ))}
        </tbody>
      </Table>
    </Scroller>
  );
});

const RunRow = observer(function RunRow({ card, run }: { card: ProcessCard; run: ProcessRun }) {
  const { status } = run;
  const isRunning = status === "running";
  // A run that names no computer, or one that isn't in the map, gets a dash in its cell.
  const computer = runtime.computerSettings.computerMap.get(run.computerId ?? "");
  // Durations are divided by 1000 for a formatter that takes seconds: 4500 is passed on as 4.5.
  // Zero or less shows a dash.
  return (
    <tr onClick={() => card.openRun(run)}>
      <td>
        <OpenButton type="button">
          <StateDot
            color={isRunning ? "var(--warning)" : stateColor(status)}
            label={runStatusText(status)}
            pulses={isRunning}
          />
          {formatRunTime(run.startedAt)}
        </OpenButton>
      </td>
      <td>
        {computer ? (
          <Computer>
            <ComputerIcon type={computer.type ?? ""} platform={computer.platform ?? ""} size={12} />
            {computer.label}
          </Computer>
        ) : (
          "-"
        )}
      </td>
      <td>{run.duration > 0 ? formatDuration(run.duration / 1000) : "-"}</td>
      <td>{runTriggerText(run)}</td>
    </tr>
  );
});
