import { observer } from "mobx-react-lite";
import type { BrowserTab } from "#shared/runtime/browser/tab/browser-tab.ts";
import { Button } from "../../components/button/button.tsx";
import { PanelText, PanelTitle } from "../panel-text.ts";
import { PageNotice } from "./page-notice.tsx";

/** Why a page can't be shown, and the way to try again. */
export const PageError = observer(function PageError({ tab }: { tab: BrowserTab }) {
  const error = tab.pageErrorView;
  if (!error) return null;
  return (
    <PageNotice role="alert">
      <PanelTitle>{error.title}</PanelTitle>
      <PanelText>{error.detail}</PanelText>
      <Button onClick={() => tab.reloadAfterPageError()}>{error.reloadLabel}</Button>
    </PageNotice>
  );
});
