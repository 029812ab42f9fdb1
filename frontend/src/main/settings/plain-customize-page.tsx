/*
 * Draws the Customize page as a title and a note for the section that the runtime holds, which is
 * read while drawing.
 */
import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import { PageHeader, PageTitle } from "../../components/page/page-text.ts";
import { runtime } from "../../runtime.ts";
import { Page, SectionNote } from "./plain-page.tsx";

export const PlainCustomizePage = observer(function PlainCustomizePage() {
  return (
    <Page>
      <PageHeader>
        <PageTitle>{t`Customize`}</PageTitle>
      </PageHeader>
      <SectionNote section={runtime.customize.section} />
    </Page>
  );
});
