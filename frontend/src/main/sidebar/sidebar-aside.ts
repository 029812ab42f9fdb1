import styled from "styled-components";
import { tint } from "../../components/tokens/colors.ts";
import { sidebarPillGutter } from "../../components/tokens/sidebar-metrics.ts";
import { surfaceGrain } from "../../components/tokens/surfaces.ts";

/** The surface of a sidebar. What stands on it takes its colours by the usual names. */
export const SidebarAside = styled.aside`
  --text-secondary: var(--text-sidebar);
  --text-muted: var(--text-sidebar-muted);
  --bg-hover: var(--fill-faint);
  --bg-active: ${tint("--text-primary", 0.1)};
  --sidebar-row-height: 30px;
  --sidebar-row-line: 20px;
  position: relative;
  isolation: isolate;
  container-type: inline-size;
  display: flex;
  flex-direction: column;
  height: 100%;
  overflow: clip;
  border: 1px solid var(--border);
  border-left: 0;
  border-radius: 0 var(--radius-lg) var(--radius-lg) 0;
  background: var(--bg-sidebar);
  user-select: none;
  -webkit-app-region: drag;
  ${surfaceGrain("sidebar", 9, 0.07)}

  button,
  input {
    -webkit-app-region: no-drag;
  }
`;

/** The list of a tab. Its scrollbar shows under the pointer, in the gutter. */
export const SidebarScroller = styled.div`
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
