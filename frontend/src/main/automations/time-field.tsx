/*
 * Sets the time of day of a moment, either by typing in a platform time input or by picking from a
 * list of half hours in a popover. Both ways run through the same change function, which puts the
 * clock text on the moment's day and reports the result through onChange. The parts hand times to
 * each other as clock text, and only the list entries are formatted for the reader.
 */
import { t } from "@lingui/core/macro";
import { ClockIcon } from "@phosphor-icons/react/Clock";
import { type KeyboardEvent, useLayoutEffect, useRef, useState } from "react";
import styled from "styled-components";
import { formatClockTime } from "#shared/locale/date-texts.ts";
import { formatTimeField } from "#shared/runtime/control/automations/build-cron.ts";
import { choiceRowStyle } from "../../components/list/choice-row-style.ts";
import { spacing } from "../../components/tokens/sizes.ts";
import type { MomentFieldProps } from "./date-field.tsx";
import { atClock, clockText, dayText } from "./day-and-time.ts";
import { PickerField, PlatformInput } from "./picker-field.tsx";
import { useHalfTyped } from "./use-half-typed.ts";

const minutesBetweenTimes = 30;

/**
 * Gives 48 texts for a whole day, in ascending order, which findLast below depends on. Index 19,
 * for example, is minute 570, so hour 9 and minute 30.
 */
const timesOfDay = Array.from({ length: (24 * 60) / minutesBetweenTimes }, (_, index) => {
  const minutes = index * minutesBetweenTimes;
  return formatTimeField(Math.floor(minutes / 60), minutes % 60);
});

/**
 * The relative position makes the list the offset parent of its entries, so that offsetTop counts
 * from the list when it is scrolled to an entry.
 */
const List = styled.div`
  position: relative;
  width: 160px;
  max-height: min(240px, var(--radix-popover-content-available-height, 100vh));
  padding: ${spacing.sm}px;
  overflow: auto;
`;

const Entry = styled.button`
  ${choiceRowStyle}
  outline: none;

  &:is(:hover, :focus-visible) {
    background: var(--fill-hover);
  }

  &[aria-selected="true"] {
    background: var(--accent-soft);
    font-weight: 600;
  }
`;

interface TimeFieldProps extends MomentFieldProps {
  /** The name of the time zone in which the moment is shown. */
  timezone: string;
}

/** Chooses the time of day of a moment, and leaves its day. */
export function TimeField(props: TimeFieldProps) {
  const { value, onChange, min, disabled, timezone } = props;
  const [isOpen, setOpen] = useState(false);
  // Without a value the present moment stands in, so a chosen time lands on today. Nothing is
  // reported until the user changes something.
  const time = value ?? Date.now();
  const change = (text: string) => {
    const changed = atClock(time, text);
    if (changed !== null) onChange(changed);
  };
  const choose = (text: string) => {
    change(text);
    setOpen(false);
  };
  const typed = useHalfTyped(value === null ? "" : clockText(value), change);
  // The minimum cuts the list only on its own day: with a minimum of 14:10 on the shown day, the
  // list begins at 14:30.
  const earliest = dayText(min) === dayText(time) ? clockText(min) : "";
  return (
    <PickerField
      isOpen={isOpen}
      onOpenChange={setOpen}
      disabled={disabled}
      label={t`Choose a time`}
      icon={<ClockIcon size={16} />}
      popover={<TimeList time={time} earliest={earliest} onSelect={choose} />}
    >
      <PlatformInput type="time" {...typed} disabled={disabled} />
      <small>{timezone}</small>
    </PickerField>
  );
}

interface TimeListProps {
  time: number;
  earliest: string;
  onSelect(text: string): void;
}

function TimeList({ time, earliest, onSelect }: TimeListProps) {
  const list = useRef<HTMLDivElement>(null);
  const current = clockText(time);
  // Comparing as text orders times correctly only while hours have two digits: "09:30" sorts
  // before "10:00", but "9:30" would not.
  const times = timesOfDay.filter((text) => text >= earliest);
  // At 09:45 this is 09:30, the entry that Tab reaches, though none is marked as selected. If all
  // remaining times are later than the current one, the first of them is taken.
  const nearest = times.findLast((text) => text <= current) ?? times[0];

  // Runs before the first paint, so no jump is seen, and only once per mount, so later renders do
  // not undo the user's scrolling.
  useLayoutEffect(() => {
    const entry = list.current?.querySelector<HTMLElement>('[tabindex="0"]');
    if (!list.current || !entry) return;
    // Centres the entry: at offset 600 and height 30 in a list 240 high, it scrolls to 600 - 105 =
    // 495. The browser limits values outside the range.
    list.current.scrollTop = entry.offsetTop - (list.current.clientHeight - entry.offsetHeight) / 2;
  }, []);

  const move = (event: KeyboardEvent<HTMLElement>) => {
    const { nextElementSibling, previousElementSibling } = event.target as HTMLElement;
    const neighbours: Record<string, Element | null> = {
      ArrowDown: nextElementSibling,
      ArrowUp: previousElementSibling,
    };
    // Tests the key, not the neighbour: at either end the arrow is still swallowed, so it does not
    // scroll the list.
    if (!(event.key in neighbours)) return;
    event.preventDefault();
    (neighbours[event.key] as HTMLElement | null)?.focus();
  };

  return (
    <List ref={list} role="listbox" aria-label={t`Time`} onKeyDown={move}>
      {times.map((text) => (
        <Entry
          key={text}
          type="button"
          role="option"
          tabIndex={text === nearest ? 0 : -1}
          aria-selected={text === current}
          onClick={() => onSelect(text)}
        >
          {formatClockTime(atClock(time, text))}
        </Entry>
      ))}
    </List>
  );
}
