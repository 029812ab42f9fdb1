/*
 * Draws the inputs for a recurring schedule, a different set for each mode of the draft. The
 * ScheduleBuilder holds the draft: fields read from it and pass what was typed or chosen to its
 * setters. Number and choice fields get their value as a function and call it in their own render,
 * so that the field follows the value and not the parent that lists it. The time of day is one
 * shared field, used by the daily, weekly and monthly modes.
 */
import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import type { FormEvent } from "react";
import styled from "styled-components";
import { translate } from "#shared/locale/i18n.ts";
import { weekdayNames, weekdays } from "#shared/locale/weekdays.ts";
import { plainDigits } from "#shared/plain-digits.ts";
import { monthlyWeekOptions } from "#shared/runtime/control/automations/build-cron.ts";
import { hourSteps, minuteSteps } from "#shared/runtime/control/automations/cron-schedule.ts";
import type { ScheduleBuilder } from "#shared/runtime/control/automations/schedule-builder.ts";
import { narrowed } from "#shared/runtime/ground/stores/narrowed.ts";
import { OutlineButton } from "../../components/button/button.tsx";
import { TextInput } from "../../components/field/text-input.ts";
import { FieldCaption, FieldGroup, FieldLabel } from "../../components/form/field-parts.tsx";
import { SegmentedControl } from "../../components/form/segmented-control.tsx";
import { Select } from "../../components/select/select.tsx";
import { spacing } from "../../components/tokens/sizes.ts";
import { typeOverTime } from "./type-over-time.ts";
import { useHalfTyped } from "./use-half-typed.ts";

/**
 * The minimum of 0 lets a column get narrower than its content, so the fields stay equally wide,
 * be it two of them or three.
 */
const Row = styled.div`
  display: grid;
  grid-auto-columns: minmax(0, 1fr);
  grid-auto-flow: column;
  align-items: start;
  gap: ${spacing.lg}px;
`;

/**
 * One column for each weekday. The buttons give up their own width and padding, or seven might not
 * fit side by side.
 */
const Days = styled.div`
  display: grid;
  grid-template-columns: repeat(7, 1fr);
  gap: ${spacing.sm}px;

  > * {
    width: auto;
    padding: 0;
  }

  > [data-selected] {
    border-color: var(--border-visible);
    background: var(--accent-soft);
  }
`;

interface FieldsProps {
  store: ScheduleBuilder;
}

/** What the draft's way of repeating needs to be told. */
export const ScheduleFields = observer(function ScheduleFields({ store }: FieldsProps) {
  // Just the mode is read at this level. The value functions passed on below do not run here but
  // inside the fields.
  switch (narrowed(() => store.draft.mode)) {
    case "minutes":
      return (
        <StepField
          unit={t({
            message: "minutes",
            comment: "Stands below a number, under the heading: Every",
          })}
          steps={minuteSteps}
          value={() => store.draft.minuteInterval}
          onChange={(text) => store.setMinuteInterval(text)}
        />
      );
    case "hourly":
      return (
        <Row>
          <StepField
            unit={t({
              message: "hours",
              comment: "Stands below a number, under the heading: Every",
            })}
            steps={hourSteps}
            value={() => store.draft.hourInterval}
            onChange={(text) => store.setHourInterval(text)}
          />
          <NumberField
            label={t`Minute`}
            range={[0, 59]}
            value={() => store.draft.minute}
            onChange={(text) => store.setHourlyMinute(text)}
          />
        </Row>
      );
    case "daily":
      return <ClockField store={store} />;
    case "weekly":
      return (
        <>
          <WeekdaysField store={store} />
          <ClockField store={store} />
        </>
      );
    case "monthly":
      return <MonthlyFields store={store} />;
    case "custom":
      return <ExpressionField store={store} />;
  }
});

/**
 * The text goes to the store as it is typed, without a check here. The placeholder is an example
 * in cron's order, minute before hour: nine o'clock on each day.
 */
const ExpressionField = observer(function ExpressionField({ store }: FieldsProps) {
  return (
    <FieldLabel label={t`Cron expression`}>
      <TextInput
        placeholder="0 9 * * *"
        spellCheck={false}
        value={store.draft.custom}
        onChange={({ target }) => store.setCustom(target.value)}
      />
    </FieldLabel>
  );
});

const WeekdaysField = observer(function WeekdaysField({ store }: FieldsProps) {
  // Days are numbers as getDay has them, and the locale changes only their order. Where the week
  // begins on Monday, the first button stands for 1 and Sunday's 0 comes last.
  const chosen = narrowed(() => store.draft.weeklyDays);
  const shortNames = weekdayNames.short();
  return (
    <FieldGroup role="group" aria-label={t`Days`}>
      <FieldCaption>{t`Days`}</FieldCaption>
      <Days>
        {weekdays().map((day) => (
          <OutlineButton
            key={day}
            selected={chosen.includes(day)}
            onClick={() => store.toggleWeeklyDay(day)}
          >
            {shortNames[day]}
          </OutlineButton>
        ))}
      </Days>
    </FieldGroup>
  );
});

const MonthlyFields = observer(function MonthlyFields({ store }: FieldsProps) {
  // Chooses between a numbered day, such as the 15th, and a weekday within a certain week of the
  // month. The time of day is asked for in both.
  const monthlyMode = narrowed(() => store.draft.monthlyMode);
  const longNames = weekdayNames.long();
  return (
    <>
      <FieldGroup role="group" aria-label={t`Monthly by`}>
        <FieldCaption>{t`Monthly by`}</FieldCaption>
        <div>
          <SegmentedControl
            size="small"
            options={[
              { id: "day-of-month", label: t`Day of month` },
              { id: "nth-weekday", label: t`Weekday pattern` },
            ]}
            value={monthlyMode}
            onChange={(mode) => store.setMonthlyMode(mode)}
          />
        </div>
      </FieldGroup>
      {monthlyMode === "day-of-month" ? (
        <Row>
          <NumberField
            label={t({ message: "Day", context: "day of the month" })}
            range={[1, 31]}
            value={() => store.draft.monthDay}
            onChange={(text) => store.setMonthDay(text)}
          />
          <ClockField store={store} />
        </Row>
      ) : (
        <Row>
          <ChoiceField
            label={t`Week`}
            options={monthlyWeekOptions.map((option) => ({
              ...option,
              label: translate(option.label),
            }))}
            value={() => store.draft.monthlyWeek}
            onChange={(week) => store.setMonthlyWeek(week)}
          />
          <ChoiceField
            label={t({ message: "Day", context: "weekday" })}
            options={weekdays().map((value) => ({ value, label: longNames[value] as string }))}
            value={() => store.draft.monthlyWeekday}
            onChange={(day) => store.setMonthlyWeekday(day)}
          />
          <ClockField store={store} />
        </Row>
      )}
    </>
  );
});

interface StepFieldProps {
  /** Stands under the field. */
  unit: string;
  /**
   * The usual choices, which need not include the stored value.
   */
  steps: readonly number[];
  /**
   * A function and not a number, so that the read happens in StepField's own render.
   */
  value(): number;
  onChange(text: string): void;
}

const StepField = observer(function StepField(props: StepFieldProps) {
  const { unit, steps, value, onChange } = props;
  // If the steps were 5, 10 and 15 and the stored value 7, the list would be 5, 10, 15, 7. Without
  // the extra entry, the select would have a value that matches none of its options.
  const chosen = narrowed(value);
  // A value that was stored may be none of them, and stays until another is chosen.
  const offered = steps.includes(chosen) ? steps : [...steps, chosen];
  // Used twice, as the visible heading and as the select's name for a screen reader.
  const label = t({
    message: "Every",
    comment: "Stands above a number, and below that stands the unit: minutes or hours",
  });
  return (
    <FieldLabel label={label}>
      <Select
        aria-label={label}
        value={String(chosen)}
        options={offered.map((step) => ({ value: String(step), label: String(step) }))}
        searchThreshold={offered.length}
        useBrowserOverlay={false}
        onChange={onChange}
      />
      <FieldCaption>{unit}</FieldCaption>
    </FieldLabel>
  );
});

interface NumberFieldProps {
  label: string;
  /**
   * Both ends are included. The browser keeps its arrows within them but does not stop a 75 from
   * being typed, so a setter cannot count on the range.
   */
  range: readonly [low: number, high: number];
  /** Read by the field itself, so that a key draws no other. */
  value(): number;
  onChange(text: string): void;
}

const NumberField = observer(function NumberField(props: NumberFieldProps) {
  const { label, range, value, onChange } = props;
  const [min, max] = range;
  // Handed over as text because a field in the middle of an edit may hold no number at all, for
  // example when it has just been emptied.
  const typed = useHalfTyped(String(narrowed(value)), onChange);
  return (
    <FieldLabel label={label}>
      <TextInput type="number" min={min} max={max} {...typed} />
    </FieldLabel>
  );
});

/**
 * The values have to differ as text too: 1 and "1" would count as the same option, and the first
 * would be taken.
 */
interface ChoiceFieldProps<Value> {
  label: string;
  options: readonly { value: Value; label: string }[];
  value(): Value;
  onChange(value: Value): void;
}

/**
 * The select deals in strings, while the store wants the original type. A weekday 2 goes in as
 * "2", and the lookup in choose brings back the number 2 for onChange.
 */
const ChoiceField = observer(function ChoiceField<Value>(props: ChoiceFieldProps<Value>) {
  const { label, options, value, onChange } = props;
  const choices = options.map((option) => ({ ...option, value: String(option.value) }));
  const choose = (text: string) => {
    // Searching the options, not converting the text, works for values of other types than
    // numbers. A text that matches no option changes nothing.
    const chosen = options.find((option) => String(option.value) === text);
    if (chosen) onChange(chosen.value);
  };
  return (
    <FieldLabel label={label}>
      <Select
        aria-label={label}
        value={String(narrowed(value))}
        options={choices}
        searchThreshold={choices.length}
        useBrowserOverlay={false}
        onChange={choose}
      />
    </FieldLabel>
  );
});

/**
 * Digits are typed over the time that is there, through typeOverTime. Other edits, such as
 * deleting, take the ordinary way through onChange.
 */
const ClockField = observer(function ClockField({ store }: FieldsProps) {
  const typeOver = (event: FormEvent<HTMLInputElement>) => {
    // An event that brings no text counts as an empty string, which the next check turns away.
    const digit = plainDigits((event.nativeEvent as InputEvent).data ?? "");
    // Exactly one digit goes on from here. A colon or a pasted "0930" is left to the browser.
    if (!/^\d$/.test(digit)) return;
    // From here on the browser does not insert the digit, so if typeOverTime finds no place for
    // it, the key has no effect.
    event.preventDefault();
    const field = event.currentTarget;
    const typed = typeOverTime({ text: field.value, caret: field.selectionStart ?? 0 }, digit);
    if (!typed) return;
    store.setTime(typed.text);
    // React would put the caret at the end.
    field.value = typed.text;
    // Has to follow the assignment, which itself moves the caret to the end. If timeValue comes
    // back as this same text, React finds the field up to date and leaves the caret alone.
    field.setSelectionRange(typed.caret, typed.caret);
  };
  return (
    <FieldLabel label={t`Time`}>
      <TextInput
        inputMode="numeric"
        placeholder="09:00"
        value={narrowed(() => store.timeValue)}
        onBeforeInput={typeOver}
        onChange={({ target }) => store.setTime(target.value)}
      />
    </FieldLabel>
  );
});
