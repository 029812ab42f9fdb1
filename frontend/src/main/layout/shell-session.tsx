import { type ReactNode, useEffect } from "react";
import styled from "styled-components";
import { runtime } from "../../runtime.ts";

/** Nothing in it rises above what covers it. */
export const ShellRow = styled.div`
  position: relative;
  isolation: isolate;
  display: flex;
  flex: 1;
  min-height: 0;
`;

/** What runs while any screen is shown. */
export function ShellSession({ children }: { children: ReactNode }) {
  useEffect(() => {
    runtime.terminal.init();
  }, []);

  return children;
}
