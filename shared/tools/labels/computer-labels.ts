import { msg, t } from "@lingui/core/macro";
import type { JsonRecord } from "../../types/chat.ts";
import {
  commandNamesSummary,
  computerSuffix,
  labelText,
  nameOf,
  sentenceCase,
  truncateLabel,
} from "../label-text.ts";
import { about, byAction, type LabelBuilder, onComputer } from "./label-table.ts";

const computer = about(
  (input, context) => nameOf(input.computerId, context?.computerLabels) ?? t`computer`,
);

export const computerActionLabel = byAction(
  {
    create: (input) => t`Create ${computerTypeLabel(input)}`,
    wake: computer((name) => t`Wake ${name}`),
    repair: computer((name) => t`Repair ${name}`),
    list: msg`List computers`,
    stats: onComputer(msg`Check system stats`),
    emergency_disk_inspect: onComputer(msg`Inspect disk (emergency)`),
    emergency_remove_path: onComputer(msg`Remove path (emergency)`),
  },
  (input, context) =>
    input.action
      ? sentenceCase(labelText(input.action)) + computerSuffix(input, context)
      : t`Computer`,
);

const describedTerminalRows: Record<string, LabelBuilder> = {
  create: (input) => labelText(input.description, t`New terminal`),
  write: (input) => labelText(input.description, t`Terminal input`),
};

export const terminalActivityLabel = onComputer(
  byAction(
    {
      ...describedTerminalRows,
      run: (input) => labelText(input.description, truncateLabel(input.command, 35)),
      read: msg`Read terminal`,
      ctrl: (input) => t`Send ${labelText(input.signal, "signal")}`,
      wait: msg`Wait for output`,
      delete: msg`Close terminal`,
      list: msg`List terminals`,
    },
    msg`Terminal`,
  ),
);

export const terminalCallLabel = onComputer(
  byAction(
    {
      ...describedTerminalRows,
      run: (input) => labelText(input.description, truncateLabel(input.command, 50)),
      read: msg`Read terminal output`,
      ctrl: (input) => t`Send ${labelText(input.signal, "signal")} to terminal`,
      wait: (input) => t`Wait for ${labelText(input.pattern, "output")}`,
      delete: msg`Close terminal session`,
      list: msg`List terminal sessions`,
    },
    msg`Terminal`,
  ),
);

const programs: LabelBuilder = (input) => commandNamesSummary(labelText(input.command));

export const terminalSubtitle = byAction(
  { "": programs, run: programs, write: (input) => truncateLabel(input.input, 60) },
  "",
);

function computerTypeLabel({ type }: JsonRecord): string {
  if (!type || type === "sandbox" || type === "vorn-sandbox") return t`computer`;
  return type === "kernel-computer" ? t`browser computer` : labelText(type);
}
