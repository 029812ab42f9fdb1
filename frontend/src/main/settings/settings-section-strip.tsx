/*
 * Draws the settings navigation as one row of chips that scrolls sideways. The sections are
 * filtered by the search, one of them is marked as current and handed to useCenteredCurrent, and a
 * press reports its id through onChoose. The fades at the ends hang on two data attributes, which
 * markHidden sets straight on the element after a render and on scrolling, so a scroll needs no
 * render.
 */
import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import { useEffect, useRef } from "react";
import styled from "styled-components";
import { useCenteredCurrent } from "../../components/page/center-current.ts";
import { smoothCorners } from "../../components/tokens/corners.ts";
import { fontSizes, spacing } from "../../components/tokens/sizes.ts";
import type { NavigationProps } from "./settings-sidebar.tsx";

/**
 * With both variables at 0px the black part of the mask covers the full width and nothing fades.
 * At 40px the outer 40px of that side run from transparent to black.
 */
const Strip = styled.nav`
  display: flex;
  gap: ${spacing.field}px;
  margin-top: ${spacing.lg}px;
  overflow: auto hidden;
  scrollbar-width: none;

  /* Only where chips are hidden. */
  --fade-left: 0px;
  --fade-right: 0px;
  mask-image: linear-gradient(
    to right,
    transparent,
    black var(--fade-left) calc(100% - var(--fade-right)),
    transparent
  );

  &[data-more-left] {
    --fade-left: 40px;
  }

  &[data-more-right] {
    --fade-right: 40px;
  }
`;

const Chip = styled.button.attrs({ type: "button" })`
  display: flex;
  flex: none;
  align-items: center;
  gap: ${spacing.field}px;
  height: 32px;
  padding: 0 ${spacing.lg}px;
  border: 1px solid var(--border);
  background: transparent;
  color: var(--text-secondary);
  font-size: ${fontSizes.small}px;
  ${smoothCorners("16px")}

  &:hover,
  &:focus-visible {
    background: var(--bg-hover);
    color: var(--text-primary);
  }

  &[aria-current] {
    background: var(--bg-active);
    color: var(--text-primary);
  }

  &:focus-visible {
    border-color: var(--accent);
  }
`;

/** The navigation of a narrow window: a chip for each section that matches the search. */
export const SettingsSectionStrip = observer(function SettingsSectionStrip(props: NavigationProps) {
  const { navigation, sections, onChoose } = props;
  const strip = useRef<HTMLElement>(null);
  const shown = sections.filter((section) => navigation.matches(section));
  // Children have no chips of their own, so a group also counts through isGroupInView. The first
  // match in list order wins, and there is none when the search has filtered that section out.
  const active = shown.find(
    ({ id }) => id === navigation.activeSection || navigation.isGroupInView(id),
  )?.id;

  // A search changes what stands in it.
  useEffect(() => markHidden(strip.current));
  useCenteredCurrent(strip, active, markHidden);

  // The other chips get undefined and not false: React would write aria-current="false", which the
  // style for [aria-current] matches too.
  return (
    <Strip
      ref={strip}
      aria-label={t`Settings`}
      onScroll={({ currentTarget }) => markHidden(currentTarget)}
    >
      {shown.map(({ id, icon, label }) => (
        <Chip key={id} aria-current={id === active || undefined} onClick={() => onChoose(id)}>
          {icon}
          {label}
        </Chip>
      ))}
    </Strip>
  );
});

function markHidden(strip: HTMLElement | null) {
  if (!strip) return;
  // With a scrollWidth of 900, a clientWidth of 400 and a scrollLeft of 200, 300px are hidden on
  // the right, so both ends fade. scrollLeft can be a fraction while the other two are rounded,
  // hence the 1px of slack below.
  const hiddenRight = strip.scrollWidth - strip.clientWidth - strip.scrollLeft;
  strip.toggleAttribute("data-more-left", strip.scrollLeft > 1);
  strip.toggleAttribute("data-more-right", hiddenRight > 1);
}
