/*
 * Switches a terminal tab between choosing a place and showing its shell, depending on whether the
 * tab has a picker. Beside either of them it mounts `EarlyKeys` while the shell is on its way, and
 * that component reports its focus back, which decides how long it stays.
 */
import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import { useRef, useState } from "react";
import styled from "styled-components";
import type { TerminalTab } from "#shared/runtime/computers/terminal/terminal-tab.ts";
import { useFindBar } from "../../components/find/use-find-bar.ts";
import { runtime } from "../../runtime.ts";
import { EarlyKeys } from "./early-keys.tsx";
import { LocationPickerView } from "./location-picker-view.tsx";
import { TerminalSurface } from "./terminal-surface.tsx";

const Page = styled.div`
  display: flex;
  flex: 1;
  flex-direction: column;
  min-height: 0;
`;

export const TerminalTabView = observer(function TerminalTabView({ tab }: { tab: TerminalTab }) {
  const { panes } = runtime;
  // Read while rendering, so the observer draws anew when the active pane or the shown tab
  // changes.
  const takesKeys = panes.isTabShown(tab.id) && panes.isActivePaneTab(tab.id);
  // Starts as false, so only `tab.isOpening` can bring the early keys in. Once opening is over,
  // their own focus keeps them mounted while the shell is active, and losing it removes them.
  const [hasEarlyKeys, setEarlyKeys] = useState(false);
  // It stays until the shell has taken the keyboard, or a letter in between would be lost.
  const isWaiting = tab.isOpening || (hasEarlyKeys && tab.status === "active");
  return (
    <>
      {tab.picker ? (
        <LocationPickerView tab={tab} picker={tab.picker} />
      ) : (
        <OpenTerminal tab={tab} />
      )}
      {takesKeys && isWaiting && <EarlyKeys tab={tab} onFocusChange={setEarlyKeys} />}
    </>
  );
});

const OpenTerminal = observer(function OpenTerminal({ tab }: { tab: TerminalTab }) {
  const { panes } = runtime;
  const page = useRef<HTMLDivElement>(null);
  const isShown = panes.isTabShown(tab.id);
  // A function rather than a value, so that whoever calls it later learns the state of that moment
  // and not of the last render.
  const takesKeys = () => panes.isActivePaneTab(tab.id) && panes.isTabShown(tab.id);
  const { findKey: openKey } = tab;
  useFindBar(tab, { boxRef: page, name: t`Find in terminal`, openKey, takesKeys, isShown });
  return (
    <Page ref={page}>
      <TerminalSurface
        tab={tab}
        isShown={isShown}
        isActive={isShown && panes.isActivePaneTab(tab.id)}
      />
    </Page>
  );
});
