import type { FocusEvent } from "react";
import styled from "styled-components";
import { Unseen } from "../../components/unseen.ts";

const Way = styled(Unseen)`
  pointer-events: none;
`;

/** F6 leads through the parts of the window, and from here on into a page that lies above this one. */
export function WayIntoView({ name, onEnter }: { name: string; onEnter(): void }) {
  const enter = ({ currentTarget }: FocusEvent<HTMLElement>) => {
    currentTarget.blur();
    onEnter();
  };
  return (
    <Way data-region="web-page">
      <button type="button" aria-label={name} onFocus={enter} />
    </Way>
  );
}
