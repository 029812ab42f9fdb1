import styled from "styled-components";
import { sidebarPillGutter } from "../tokens/sidebar-metrics.ts";

/** The list of a tab of the sidebar, through which the arrow keys lead. Its scrollbar shows under the pointer, in the gutter. */
export const SidebarScroller = styled.div.attrs({ "data-arrow-list": "" } as object)`
  flex: 1;
  min-height: 0;
  padding: 0 0 8px ${sidebarPillGutter}px;
  overflow: hidden auto;
  overscroll-behavior: contain;
  contain: strict;
  will-change: scroll-position;
  -webkit-app-region: no-drag;

  /* The same whether or not the system's scrollbars take room. */
  && > * {
    width: calc(100cqw - ${2 * sidebarPillGutter}px);
  }

  &::-webkit-scrollbar {
    width: ${sidebarPillGutter}px;
  }

  &:not(:hover)::-webkit-scrollbar-thumb {
    background: transparent;
  }
`;
