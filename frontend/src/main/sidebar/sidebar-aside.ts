import styled from "styled-components";
import { tint } from "../../components/tokens/colors.ts";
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
