/*
 * Words the labels for computer and terminal calls, with separate terminal tables for live
 * activity, for the call itself and for its subtitle. Most rows name the machine through
 * onComputer, which appends it after the row's own text is made. The two terminal label tables
 * share the rows that depend on a description and differ in wording and length elsewhere.
 */
import { msg, t } from "@lingui/core/macro";
import type { JsonRecord } from "../../types/chat.ts";
import {
  commandNamesSummary,
  labelText,
  nameOf,
  sentenceCase,
  truncateLabel,
} from "../label-text.ts";
import { about, byAction, type LabelBuilder, onComputer, otherAction } from "./label-table.ts";

/**
 * Wake and repair put this name inside their own sentence, so they aren't wrapped in onComputer,
 * which would name the machine twice.
 */
const computer = about((input, context) => nameOf(input.computerId, context?.computerLabels));

/**
 * sentenceCase takes the place of a wording here: it receives the raw action and returns the
 * label.
 */
const otherComputerAction = onComputer(otherAction(sentenceCase));

export const computerActionLabel = byAction(
  {
    create: createComputerLabel,
    wake: computer((name) => (name ? t`Wake ${name}` : t`Wake computer`)),
    repair: computer((name) => (name ? t`Repair ${name}` : t`Repair computer`)),
    list: msg`List computers`,
    stats: onComputer(msg`Check system stats`),
    emergency_disk_inspect: onComputer(msg`Inspect disk (emergency)`),
    emergency_remove_path: onComputer(msg`Remove path (emergency)`),
  },
  (input, context) => (input.action ? otherComputerAction(input, context) : t`Computer`),
);

/**
 * Spread into both terminal tables, so a change here shows in the activity and in the call.
 */
const describedTerminalRows: Record<string, LabelBuilder> = {
  create: (input) => labelText(input.description, t`New terminal`),
  write: (input) => labelText(input.description, t`Terminal input`),
};

const signal = about((input) => labelText(input.signal));

export const terminalActivityLabel = onComputer(
  byAction(
    {
      ...describedTerminalRows,
      // The limit of 35 covers just the command. A description is passed on without a limit, and
      // the computer's name is added later.
      run: (input) => labelText(input.description, truncateLabel(input.command, 35)),
      read: msg`Read terminal`,
      ctrl: signal((signal) => (signal ? t`Send ${signal}` : t`Send signal`)),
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
      // Same rule as in the activity label, with room for 50.
      run: (input) => labelText(input.description, truncateLabel(input.command, 50)),
      read: msg`Read terminal output`,
      ctrl: signal((signal) =>
        signal ? t`Send ${signal} to terminal` : t`Send signal to terminal`,
      ),
      wait: (input) => {
        const pattern = labelText(input.pattern);
        return pattern ? t`Wait for ${pattern}` : t`Wait for output`;
      },
      delete: msg`Close terminal session`,
      list: msg`List terminal sessions`,
    },
    msg`Terminal`,
  ),
);

const programs: LabelBuilder = (input) => commandNamesSummary(labelText(input.command));

/**
 * No onComputer here, so a subtitle doesn't name the machine.
 */
export const terminalSubtitle = byAction(
  { "": programs, run: programs, write: (input) => truncateLabel(input.input, 60) },
  "",
);

/**
 * A type with no wording of its own is shown as it came: "gpu" gives "Create gpu".
 */
function createComputerLabel(input: JsonRecord): string {
  const type = labelText(input.type);
  if (!type || type === "sandbox" || type === "vorn-sandbox") return t`Create computer`;
  return type === "kernel-computer" ? t`Create browser computer` : t`Create ${type}`;
}
