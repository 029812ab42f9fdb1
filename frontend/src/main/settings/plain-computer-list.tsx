/*
 * Draws each computer of the open space as a line with its name, kind and state, for reading only.
 * The entries come from the runtime, and the observers follow their changes.
 */
import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import { computerTypeLabel } from "#shared/runtime/computers/computer-kinds.ts";
import { displayStateLabel } from "#shared/runtime/computers/computer-states.ts";
import type { ListedComputer } from "#shared/runtime/computers/list/listed-computer.ts";
import { Card } from "../../components/page/card.ts";
import { ListRowSubtitle } from "../../components/page/list-row.tsx";
import { runtime } from "../../runtime.ts";
import { Setting } from "./plain-page.tsx";

/** The computers of the open space. */
export const PlainComputerList = observer(function PlainComputerList() {
  const { entries } = runtime.computerSettings;
  // An empty card would still show its frame, so nothing at all is drawn.
  if (entries.length === 0) return null;
  return (
    <Card role="group" aria-label={t`Computers`}>
      {entries.map((entry) => (
        <ComputerLine key={entry.id} entry={entry} />
      ))}
    </Card>
  );
});

const ComputerLine = observer(function ComputerLine({ entry }: { entry: ListedComputer }) {
  const { displayState, info, isCurrentDevice } = entry;
  // The info may be missing, and a label may be empty: the title then falls back to "Computer".
  // For the device in use, the kind is followed by a dot and "This device".
  const kind = computerTypeLabel(info?.type, info?.platform);
  return (
    <Setting
      title={info?.label || t`Computer`}
      subtitle={isCurrentDevice ? [kind, t`This device`].join(" · ") : kind}
    >
      <ListRowSubtitle>{displayStateLabel(displayState, info?.type)}</ListRowSubtitle>
    </Setting>
  );
});
