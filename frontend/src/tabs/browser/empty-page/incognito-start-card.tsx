/*
 * Fills an empty incognito tab with a centred card that explains private browsing. The texts are
 * fetched at each render, so they come in the language that is active then.
 */
import styled from "styled-components";
import { spacing } from "../../../components/tokens/sizes.ts";
import { IncognitoInfo } from "../../../overlay/browser/incognito-info.tsx";
import { incognitoInfoTexts } from "../incognito-texts.ts";

const Place = styled.div`
  position: absolute;
  inset: 0;
  display: flex;
  padding: ${spacing.xl}px;
  overflow: auto;
  background: color-mix(in srgb, var(--purple) 5%, var(--browser-frame-bg));

  /* Centred, and from its top on where it is taller. */
  > * {
    width: 440px;
    margin: auto;
  }
`;

/** What an empty incognito tab says of itself. */
export function IncognitoStartCard() {
  return (
    <Place>
      <IncognitoInfo {...incognitoInfoTexts()} />
    </Place>
  );
}
