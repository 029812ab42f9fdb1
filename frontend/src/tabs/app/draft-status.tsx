import { t } from "@lingui/core/macro";
import { type RefObject, useLayoutEffect, useRef, useState } from "react";
import styled from "styled-components";
import type { DraftBar } from "#shared/runtime/apps/app-tab/releases/draft-bar.ts";
import { oneLine } from "../../components/tokens/one-line.ts";
import { fontSizes, spacing } from "../../components/tokens/sizes.ts";
import { Tooltip } from "../../components/tooltip/tooltip.tsx";
import { runtime } from "../../runtime.ts";
import { toneColor } from "./tone-color.ts";

/** The address of the app stays readable beside the text. With the gaps around it and the toolbar's ends. */
const addressPx = 240 + 2 * (spacing.md + spacing.lg);

const Pill = styled.span`
  position: relative;
  display: flex;
  flex: none;
  align-items: center;
  gap: ${spacing.sm}px;
  height: 28px;
  padding: 0 11px;
  border-radius: 14px;
  background: color-mix(in srgb, currentColor 12%, transparent);
`;

const Dot = styled.span`
  flex: none;
  width: 6px;
  height: 6px;
  border-radius: 50%;
  forced-color-adjust: none;
  background: currentColor;
`;

const Text = styled.span`
  max-width: 180px;
  padding: 0;
  border: none;
  background: none;
  color: var(--text-primary);
  font: inherit;
  font-size: ${fontSizes.small}px;
  user-select: text;
  ${oneLine}

  /* It is measured there. */
  &[data-hidden="true"] {
    position: absolute;
    visibility: hidden;
  }
`;

/** Where the toolbar has no room for the text, a dot stands for it. The text of an error can be copied. */
export function DraftStatus({ tone, text, isError }: NonNullable<DraftBar["status"]>) {
  const label = useRef<HTMLElement>(null);
  const hasRoom = useHasRoom(label, text);
  const copy = () => void runtime.copyToClipboard(text, t`Copied error`);
  const button = isError && ({ as: "button", type: "button", onClick: copy } as const);
  return (
    <Tooltip content={text} side="bottom">
      <Pill role="status" aria-label={text} style={{ color: toneColor(tone) }}>
        <Dot />
        <Text ref={label} data-hidden={!hasRoom} {...button}>
          {text}
        </Text>
      </Pill>
    </Tooltip>
  );
}

/** The answer is the same whether the text shows or not, else it would change for ever. */
function useHasRoom(label: RefObject<HTMLElement | null>, text: string): boolean {
  const [hasRoom, setRoom] = useState(false);
  // biome-ignore lint/correctness/useExhaustiveDependencies: another text has another width
  useLayoutEffect(() => {
    const element = label.current;
    const toolbar = element?.closest("header");
    if (!element || !toolbar) return;
    const sides = [toolbar.firstElementChild, toolbar.lastElementChild] as HTMLElement[];
    const measure = () => {
      const textPx = element.dataset.hidden === "true" ? element.offsetWidth + spacing.sm : 0;
      const usedPx = sides.reduce((sum, side) => sum + side.offsetWidth, textPx);
      // A hidden tab measures 0.
      if (toolbar.clientWidth) setRoom(toolbar.clientWidth - usedPx >= addressPx);
    };
    const sizes = new ResizeObserver(measure);
    for (const box of [toolbar, ...sides]) sizes.observe(box);
    measure();
    return () => sizes.disconnect();
  }, [label, text]);
  return hasRoom;
}
