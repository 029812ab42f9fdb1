/*
 * Draws a shortcut as a row of small caps, one for each label that shortcutKeyLabels finds in the
 * combo on the current platform.
 */
import styled from "styled-components";
import { shortcutKeyLabels } from "./shortcut-labels.ts";

const Keys = styled.span`
  display: inline-flex;
  flex: none;
  gap: 2px;
`;

const Keycap = styled.kbd`
  display: inline-flex;
  align-items: center;
  justify-content: center;
  min-width: 18px;
  height: 18px;
  padding: 0 5px;
  border-radius: 9px;
  background: var(--fill-subtle);
  color: var(--text-primary);
  font-size: 11px;
  font-weight: 500;
  line-height: 1;
`;

export function ShortcutHint({ combo, className }: { combo: string; className?: string }) {
  const labels = shortcutKeyLabels(combo);
  // A combo without keys, such as "" or "+", draws nothing, so no empty flex item adds a gap to
  // the tooltip.
  if (labels.length === 0) return null;
  return (
    <Keys className={className}>
      {labels.map((label, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: the keys of a shortcut keep their places
        <Keycap key={index}>{label}</Keycap>
      ))}
    </Keys>
  );
}
