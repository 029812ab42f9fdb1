/*
 * Styles a row that scrolls sideways without a scrollbar. It holds no state: attributes on the
 * element, set while it scrolls, switch the fades at its edges and the pane over its chips.
 */
import styled from "styled-components";
import { edgeFade } from "../strip-metrics.ts";

/**
 * Both texts are bare lists of colour stops, so one gradient can take either or, for two hidden
 * ends, both.
 */
const fadeIn = `transparent, #000 ${edgeFade}px`;
const fadeOut = `#000 calc(100% - ${edgeFade}px), transparent`;

/** The element of an `AreaScroll`. */
export const ScrollingRow = styled.div`
  position: relative;
  display: flex;
  align-items: center;
  height: 100%;
  overflow: auto hidden;
  overscroll-behavior: contain;
  scrollbar-width: none;

  &[data-overflow-left] {
    mask-image: linear-gradient(to right, ${fadeIn});
  }

  &[data-overflow-right] {
    mask-image: linear-gradient(to right, ${fadeOut});
  }

  &[data-overflow-left][data-overflow-right] {
    mask-image: linear-gradient(to right, ${fadeIn}, ${fadeOut});
  }

  /* A pane over the chips keeps the pointer off them; "pointer-events" would restyle each one. */
  &::before {
    content: "";
    position: sticky;
    left: 0;
    z-index: 1;
    display: none;
    flex: none;
    width: 100%;
    height: 100%;
    margin-right: -100%;
  }

  &[data-scrolling]::before {
    display: block;
  }
`;
