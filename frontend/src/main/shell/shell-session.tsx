/*
 * Starts the terminal and the thread watch of each tab store on mounting, and stops the watches on
 * unmounting.
 */
import { type ReactNode, useEffect } from "react";
import styled from "styled-components";
import { runtime } from "../../runtime.ts";

export const ShellRow = styled.div`
  position: relative;
  display: flex;
  flex: 1;
  min-height: 0;
`;

/** What runs while any screen is shown. */
export function ShellSession({ children }: { children: ReactNode }) {
  useEffect(() => {
    const { terminal, panes, db } = runtime;
    terminal.init();
    // Kept for the cleanup, which must stop the very watches that were started here.
    const watches = panes.tabStores.map(({ metaWatches }) => metaWatches);
    for (const watch of watches) watch.startThreadExistenceWatch(db);
    return () => {
      for (const watch of watches) watch.stopThreadExistenceWatch();
    };
  }, []);

  return children;
}
