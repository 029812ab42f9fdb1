/*
 * Shows one month of react-day-picker, styled to fit the application, for choosing a day. The
 * choice is not kept here: the selected day comes in as a prop and a pressed one goes out through
 * onSelect. The range follows from min, and the first day of the week, the names and the spoken
 * labels come from the locale helpers and translations.
 */
import { t } from "@lingui/core/macro";
import { DayPicker, type DayPickerProps } from "react-day-picker";
import styled from "styled-components";
import { dateFormat } from "#shared/locale/date-texts.ts";
import { weekdayNames, weekdays } from "#shared/locale/weekdays.ts";
import { smoothCorners } from "../../components/tokens/corners.ts";
import { spacing } from "../../components/tokens/sizes.ts";

/**
 * Counted from the year of min: if that is 2026, the last month on offer is December 2031, as
 * month 11 is December.
 */
const yearsAhead = 5;

/**
 * The rules hang on the rdp- class names that react-day-picker gives its parts. If those names
 * change, the styles are lost without an error.
 */
const Frame = styled.div`
  padding: ${spacing.lg}px;
  font-size: 12px;

  .rdp-months {
    position: relative;
  }

  .rdp-month_caption,
  .rdp-nav {
    display: flex;
    align-items: center;
    height: 28px;
  }

  .rdp-nav {
    position: absolute;
    top: 0;
    right: 0;
    z-index: 1;
  }

  .rdp-nav button {
    display: grid;
    place-items: center;
    width: 28px;
    height: 28px;
  }

  .rdp-nav button[aria-disabled="true"] {
    opacity: 0.4;
  }

  .rdp-chevron {
    width: 14px;
    fill: var(--text-secondary);
  }

  .rdp-dropdowns {
    display: flex;
    gap: ${spacing.sm}px;
  }

  .rdp-dropdown_root {
    position: relative;
    padding: ${spacing.sm}px ${spacing.field}px;
    font-weight: 600;
  }

  /* The platform's list opens over the text, which stands for it. */
  .rdp-dropdown {
    position: absolute;
    inset: 0;
    width: 100%;
    opacity: 0;
  }

  .rdp-caption_label {
    display: flex;
    align-items: center;
    gap: ${spacing.sm}px;
  }

  .rdp-month_grid {
    margin-top: ${spacing.md}px;
    border-spacing: 0;
  }

  .rdp-weekday {
    height: 28px;
    color: var(--text-muted);
    font-weight: 500;
  }

  .rdp-day {
    padding: 1px;
  }

  .rdp-day_button {
    width: 32px;
    height: 30px;
  }

  :is(.rdp-nav, .rdp-day) button {
    border: 0;
    outline: none;
    background: transparent;
    color: inherit;
    font: inherit;
    ${smoothCorners("8px")}
  }

  .rdp-today {
    color: var(--blue);
    font-weight: 600;
  }

  .rdp-disabled {
    opacity: 0.35;
  }

  :is(.rdp-nav, .rdp-day) button:hover:enabled,
  .rdp-dropdown_root:hover {
    background: var(--fill-hover);
  }

  :is(.rdp-nav, .rdp-day) button:focus-visible,
  .rdp-dropdown_root:has(:focus-visible) {
    box-shadow: inset 0 0 0 1px var(--border-visible);
  }

  .rdp-dropdown_root {
    ${smoothCorners("8px")}
  }

  .rdp-selected button:enabled {
    background: var(--accent);
    color: var(--accent-fg);
  }
`;

/**
 * The library's own type for a weekday, 0 for Sunday to 6 for Saturday, without the undefined of
 * an optional prop.
 */
type Day = NonNullable<DayPickerProps["weekStartsOn"]>;

/**
 * Each is a function from a date to its text, so it can be given to the picker directly.
 */
const monthName = dateFormat({ month: "long" });
const fullDay = dateFormat({ dateStyle: "full" });

interface CalendarProps {
  /**
   * Also sets the month shown at first. The picker reads defaultMonth when it mounts, so a later
   * change does not turn the page.
   */
  selected: Date;
  /** The earliest moment. */
  min: number;
  /**
   * Because the picker is "required", pressing the selected day again does not clear it, and a day
   * is passed here.
   */
  onSelect(day: Date): void;
}

/** One month, in which a day is chosen. */
export function Calendar({ selected, min, onSelect }: CalendarProps) {
  // The picker compares whole days, so the day of min itself can still be chosen, whatever its
  // hour.
  const earliest = new Date(min);
  return (
    <Frame>
      <DayPicker
        mode="single"
        required
        captionLayout="dropdown"
        weekStartsOn={weekdays()[0] as Day}
        selected={selected}
        defaultMonth={selected}
        startMonth={earliest}
        endMonth={new Date(earliest.getFullYear() + yearsAhead, 11)}
        disabled={{ before: earliest }}
        onSelect={onSelect}
        formatters={{
          formatMonthDropdown: monthName,
          // Looked up by getDay, where Sunday is 0, whichever day the week begins with.
          formatWeekdayName: (day) => weekdayNames.short()[day.getDay()] as string,
        }}
        labels={{
          // The button shows a bare number; a screen reader gets the weekday, month and year as
          // well.
          labelDayButton: (day) => fullDay(day),
          labelMonthDropdown: () => t`Month`,
          labelYearDropdown: () => t`Year`,
          labelNext: () => t`Next month`,
          labelPrevious: () => t`Previous month`,
        }}
      />
    </Frame>
  );
}
