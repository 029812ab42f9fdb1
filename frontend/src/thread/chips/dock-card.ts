import styled from "styled-components";
import { CardChrome } from "../../components/card/card-chrome.ts";
import { cardRiseIn } from "../../components/card/rise-in.ts";
import { raised } from "../../components/tokens/colors.ts";

const ground = raised("--card-bg");

/** A card above the composer. The colour of cards alone would let the transcript shine through. */
export const DockCard = styled(CardChrome)`
  min-height: 0;
  margin: 0;
  background: linear-gradient(${ground}, ${ground}), var(--bg-main);
  pointer-events: auto;
  ${cardRiseIn}
`;
