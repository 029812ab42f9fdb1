import { useEffect, useRef } from "react";
import styled from "styled-components";
import { titleStripHeight } from "../../../components/tokens/sizes.ts";
import { followSavePrompts } from "./password-save-prompt.ts";

const Place = styled.div`
  position: absolute;
  inset: ${titleStripHeight}px 0 0;
  visibility: hidden;
`;

/** Shows the offer to keep a password whose tab has closed, above all that has come in its place. */
export function LeftSavePrompt() {
  const place = useRef<HTMLDivElement>(null);
  useEffect(() => (place.current ? followSavePrompts(null, place.current) : undefined), []);
  return <Place ref={place} />;
}
