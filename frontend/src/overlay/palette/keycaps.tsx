/*
 * Draws each label as a key cap of its own, in a row that does not shrink. The label is also the
 * React key, so labels within one list have to differ.
 */
import styled from "styled-components";

const Keys = styled.span`
  display: inline-flex;
  flex: none;
  gap: 3px;

  kbd {
    min-width: 20px;
    padding: 0 5px;
    border: 1px solid var(--border-strong);
    border-radius: 5px;
    color: var(--text-secondary);
    font: inherit;
    font-size: 11px;
    line-height: 18px;
    text-align: center;
  }
`;

export function Keycaps({ labels }: { labels: readonly string[] }) {
  return (
    <Keys>
      {labels.map((label) => (
        <kbd key={label}>{label}</kbd>
      ))}
    </Keys>
  );
}
