/*
 * Renders a button that shows a schedule in words and opens a popover in which a draft of it is
 * edited. Whether it is open is held by the store, not here: opening calls openDraft, the mode
 * options and the fields work on that draft, and Done or another way of closing commits it. Escape
 * goes to discardDraft instead. The mode options and the summary are observers of their own that
 * read the draft themselves, while the button describes the saved value until the draft is
 * committed.
 */
import { msg, t } from "@lingui/core/macro";
import { CaretDownIcon } from "@phosphor-icons/react/CaretDown";
import { observer } from "mobx-react-lite";
import { type FormEvent, type KeyboardEvent, useRef } from "react";
import styled from "styled-components";
import { translate } from "#shared/locale/i18n.ts";
import type { ScheduleBuilder } from "#shared/runtime/control/automations/schedule-builder.ts";
import { withTimezone } from "#shared/runtime/control/automations/timezones.ts";
import { narrowed } from "#shared/runtime/ground/stores/narrowed.ts";
import { PrimaryButton } from "../../components/button/button.tsx";
import {
  type ButtonShape,
  buttonStyle,
  variantStyles,
} from "../../components/button/button-style.ts";
import { filledFieldStyle } from "../../components/field/field-style.ts";
import {
  AnchoredPopover,
  AnchoredPopoverPortal,
  AnchoredPopoverTrigger,
  PopoverButtons,
  PopoverContent,
  PopoverFields,
  PopoverForm,
  PopoverTitle,
} from "../../components/popover/anchored-popover.tsx";
import { oneLine } from "../../components/tokens/one-line.ts";
import { controlSizeStyle, spacing } from "../../components/tokens/sizes.ts";
import { ScheduleFields } from "./schedule-fields.tsx";

/**
 * The order here is the order on screen. The labels are message descriptors that are translated at
 * render, since this list is built once, when the module loads. The literal types from "as const"
 * let setMode take the values as modes.
 */
const scheduleModeOptions = [
  { value: "minutes", label: msg`Minutes` },
  { value: "hourly", label: msg`Hourly` },
  { value: "daily", label: msg`Daily` },
  { value: "weekly", label: msg`Weekly` },
  { value: "monthly", label: msg`Monthly` },
  { value: "custom", label: msg`Custom` },
] as const;

const Trigger = styled.button`
  display: flex;
  align-items: center;
  gap: ${spacing.md}px;
  width: 100%;
  min-width: 0;
  color: var(--text-primary);
  text-align: left;
  ${filledFieldStyle}
  ${controlSizeStyle("md")}

  &:disabled {
    opacity: 0.6;
  }
`;

/**
 * Zero min-width lets the text shrink inside the flex row instead of pushing the caret icon out.
 * The placeholder rule matches the attribute's presence, so the picker passes an empty string to
 * set it and undefined to leave it out.
 */
const Description = styled.span`
  flex: 1;
  min-width: 0;
  ${oneLine}

  &[data-placeholder] {
    color: var(--text-muted);
  }
`;

const Panel = styled(PopoverForm)`
  width: min(440px, 100vw - 32px);
`;

const Modes = styled.div`
  display: flex;
  flex-wrap: wrap;
  gap: ${spacing.xs}px;
`;

/**
 * The options grow to fill their row but do not shrink, so in a narrow panel they wrap onto
 * another row instead of squeezing their labels.
 */
const Mode = styled.button<ButtonShape>`
  ${buttonStyle}
  ${variantStyles.plain}
  flex: 1 0 auto;
  justify-content: center;
  width: auto;
  padding: 0 ${spacing.sm}px;
`;

const Summary = styled.div`
  flex: 1;
  min-width: 0;
  color: var(--text-primary);
  font-size: 12px;
  line-height: 1.5;
  overflow-wrap: anywhere;

  > small {
    display: block;
    color: var(--text-muted);
    font-size: inherit;
  }
`;

interface DraftProps {
  store: ScheduleBuilder;
  /** The name of the time zone in which the schedule runs. */
  timezone: string;
}

interface SchedulePickerProps extends DraftProps {
  disabled: boolean;
}

/** Shows a schedule, and changes it in a popover. Only Escape drops its draft. */
export const SchedulePicker = observer(function SchedulePicker(props: SchedulePickerProps) {
  const { store, disabled, timezone } = props;
  // Disabling wins over the store: a picker that becomes disabled hides its popover even while
  // store.isOpen is still true.
  const isOpen = store.isOpen && !disabled;
  const modes = useRef<HTMLDivElement>(null);

  /** The popover stands elsewhere in the document, so the browser would pass it by. */
  const enterPopover = (event: KeyboardEvent) => {
    // Opening leaves the focus on the button, because the popover's own autofocus is prevented
    // below. Only a forward Tab is redirected; Shift+Tab keeps its usual way back.
    if (!isOpen || event.key !== "Tab" || event.shiftKey) return;
    event.preventDefault();
    // Relies on the aria-selected that ModeOptions sets. If no option has it, the focus stays on
    // the button, as the browser's own move is already cancelled.
    modes.current?.querySelector<HTMLElement>('[aria-selected="true"]')?.focus();
  };

  const finish = (event: FormEvent) => {
    // Without this the browser would submit the form itself and leave the page.
    event.preventDefault();
    // In React, the popover lies within the form that the schedule belongs to.
    event.stopPropagation();
    store.commitDraft();
  };

  return (
    <AnchoredPopover
      open={isOpen}
      onOpenChange={(open) => (open ? store.openDraft() : store.commitDraft())}
    >
      <AnchoredPopoverTrigger asChild>
        <Trigger type="button" disabled={disabled} onKeyDown={enterPopover}>
          <Description data-placeholder={store.value ? undefined : ""}>
            {store.value ? withTimezone(store.description, timezone) : t`Not set`}
          </Description>
          <CaretDownIcon size={10} weight="bold" />
        </Trigger>
      </AnchoredPopoverTrigger>
      <AnchoredPopoverPortal>
        <PopoverContent
          side="bottom"
          align="start"
          sideOffset={4}
          collisionPadding={8}
          data-allow-shell-tab-focus="true"
          aria-label={t`Schedule`}
          onOpenAutoFocus={(event) => event.preventDefault()}
          onEscapeKeyDown={() => store.discardDraft()}
        >
          <Panel noValidate onSubmit={finish}>
            <PopoverFields>
              <PopoverTitle>{t`Schedule`}</PopoverTitle>
              <Modes ref={modes} role="listbox" aria-label={t`Schedule frequency`}>
                <ModeOptions store={store} />
              </Modes>
              <ScheduleFields store={store} />
            </PopoverFields>
            <PopoverButtons>
              <DraftSummary store={store} timezone={timezone} />
              <PrimaryButton type="submit">{t`Done`}</PrimaryButton>
            </PopoverButtons>
          </Panel>
        </PopoverContent>
      </AnchoredPopoverPortal>
    </AnchoredPopover>
  );
});

const ModeOptions = observer(function ModeOptions({ store }: Pick<DraftProps, "store">) {
  // Read from the draft and not from the saved value, so the marked option changes as soon as
  // another is clicked.
  const mode = narrowed(() => store.draft.mode);
  // The explicit button type matters inside a form, where a plain button would submit and so
  // commit the draft. A false data-selected becomes undefined, which leaves the attribute out,
  // while aria-selected is written as "false" too.
  return scheduleModeOptions.map(({ value, label }) => (
    <Mode
      key={value}
      type="button"
      role="option"
      aria-selected={value === mode}
      data-selected={value === mode || undefined}
      onClick={() => store.setMode(value)}
    >
      {translate(label)}
    </Mode>
  ));
});

const DraftSummary = observer(function DraftSummary({ store, timezone }: DraftProps) {
  return (
    <Summary>
      {store.draftDescription}
      <small>{timezone}</small>
    </Summary>
  );
});
