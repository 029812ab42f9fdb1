/*
 * Lets a day be typed into the platform's date input or pressed in a calendar that pops up. Both
 * ways end as text like "2027-03-05" and pass through one function, which moves the current moment
 * to that day and reports it to the parent, the owner of the value.
 */
import { t } from "@lingui/core/macro";
import { CalendarBlankIcon } from "@phosphor-icons/react/CalendarBlank";
import { useState } from "react";
import { formatShortDate } from "#shared/locale/date-texts.ts";
import { speaksAsDevice } from "#shared/locale/page-language.ts";
import { Calendar } from "./calendar.tsx";
import { dayText, onDay } from "./day-and-time.ts";
import { PickerField, PlatformInput } from "./picker-field.tsx";
import { useHalfTyped } from "./use-half-typed.ts";

export interface MomentFieldProps {
  value: number | null;
  onChange(time: number): void;
  /** The earliest moment. */
  min: number;
  disabled: boolean;
}

/** Chooses the day of a moment, and leaves its time of day. */
export function DateField(props: MomentFieldProps & { autoFocus: boolean }) {
  const { autoFocus, value, onChange, min, disabled } = props;
  const [isOpen, setOpen] = useState(false);
  // Without a value, the present moment lends its time of day to the first day chosen.
  const time = value ?? Date.now();
  const change = (text: string) => {
    // Null for a date without all its parts, such as "2027-03-"; the parent then hears nothing.
    const changed = onDay(time, text);
    if (changed !== null) onChange(changed);
  };
  const choose = (day: Date) => {
    // Just the day is taken from the calendar's date, so its hour cannot replace the one already
    // set.
    change(dayText(day.getTime()));
    setOpen(false);
  };
  const typed = useHalfTyped(value === null ? "" : dayText(value), change);
  return (
    <PickerField
      isOpen={isOpen}
      onOpenChange={setOpen}
      disabled={disabled}
      label={t`Choose a day`}
      icon={<CalendarBlankIcon size={16} />}
      popover={<Calendar selected={new Date(time)} min={min} onSelect={choose} />}
    >
      <PlatformInput
        type="date"
        autoFocus={autoFocus}
        {...typed}
        min={dayText(min)}
        disabled={disabled}
      />
      {/* The platform's field may have the day where the reader looks for the month. */}
      {value !== null && !speaksAsDevice() && <small>{formatShortDate(value)}</small>}
    </PickerField>
  );
}
