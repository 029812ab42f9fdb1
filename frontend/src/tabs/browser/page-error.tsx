/*
 * Covers the page area with an alert when the tab has a page error, and offers a button to reload.
 * The notice goes as soon as the tab has no error any more.
 */
import { observer } from "mobx-react-lite";
import styled from "styled-components";
import type { BrowserTab } from "#shared/runtime/browser/tab/browser-tab.ts";
import { Button } from "../../components/button/button.tsx";
import { spacing } from "../../components/tokens/sizes.ts";
import { useMissingPage } from "../native-view/use-missing-page.ts";
import { PanelText, PanelTitle } from "../panel-text.ts";

const Notice = styled.div`
  position: absolute;
  inset: 0;
  display: flex;
  flex-direction: column;
  align-items: center;
  justify-content: center;
  gap: ${spacing.md}px;
  padding: ${spacing.xl}px;
  background: var(--browser-frame-bg);
`;

/** Why a page can't be shown, and the way to try again. */
export const PageError = observer(function PageError({ tab }: { tab: BrowserTab }) {
  const error = tab.pageErrorView;
  // Called before the early return, both because hooks must run at every render and because the
  // hook must also learn that the error is gone.
  useMissingPage(tab.id, error !== null);
  if (!error) return null;
  return (
    <Notice role="alert">
      <PanelTitle>{error.title}</PanelTitle>
      <PanelText>{error.detail}</PanelText>
      <Button onClick={() => tab.reloadAfterPageError()}>{error.reloadLabel}</Button>
    </Notice>
  );
});
