/*
 * Shows one app of the catalogue: its names, the actions that fit its state, a description and a
 * list of facts. The app entry comes from the caller, the last error from the shared catalogue.
 * Installing and opening go to the catalogue directly, while going back and uninstalling go
 * through the runtime's apps store, where an uninstall is at first only requested. Facts without a
 * value drop out of the list by themselves.
 */
import { t } from "@lingui/core/macro";
import { ArrowLeftIcon } from "@phosphor-icons/react/ArrowLeft";
import { DownloadSimpleIcon } from "@phosphor-icons/react/DownloadSimple";
import { observer } from "mobx-react-lite";
import type { ReactNode } from "react";
import styled from "styled-components";
import { formatShortDate } from "#shared/locale/date-texts.ts";
import { formatCount } from "#shared/locale/number-texts.ts";
import { catalogOf } from "#shared/runtime/apps/catalog/app-catalog.ts";
import type { AppCatalogEntry } from "#shared/runtime/apps/catalog/catalog-entry.ts";
import { PlainButton, PrimaryButton } from "../../../components/button/button.tsx";
import { CatalogAppIcon } from "../../../components/icon/catalog-app-icon.tsx";
import { BrowserMenuItem } from "../../../components/menu/menu-elements.tsx";
import { OptionsMenu } from "../../../components/menu/options-menu.tsx";
import { CardDivider } from "../../../components/page/card.ts";
import { PageDescription, PageTitle, SectionHeading } from "../../../components/page/page-text.ts";
import { fontSizes, spacing } from "../../../components/tokens/sizes.ts";
import { useFocusSuccessor } from "../../../components/use-focus-successor.ts";
import { runtime } from "../../../runtime.ts";
import { PanelPage } from "../panel-page.tsx";
import { StrangersMarkdown } from "../strangers-markdown.tsx";
import { AppError } from "./app-error.ts";

/** Its text stands in line with that of the page. */
const Back = styled(PlainButton)`
  margin-left: -11px;
`;

const Head = styled.div`
  display: flex;
  align-items: center;
  gap: 14px;
`;

/**
 * Takes the free width and pushes the actions to the right. Without the zero minimum a flex item
 * will not shrink below its content, and a long title would press on the buttons.
 */
const Names = styled.div`
  flex: 1;
  min-width: 0;
`;

/**
 * Two columns that the dt and dd elements fill in turn. This needs them as direct children, so a
 * wrapper around a pair would break the layout.
 */
const Facts = styled.dl`
  display: grid;
  grid-template-columns: minmax(120px, max-content) 1fr;
  gap: ${spacing.md}px 24px;
  font-size: ${fontSizes.body}px;

  dt {
    color: var(--text-secondary);
  }

  dd {
    display: flex;
    align-items: center;
    gap: ${spacing.sm}px;
    color: var(--text-primary);
  }
`;

/** The page of one app of the catalogue. */
export const AppDetail = observer(function AppDetail({ app }: { app: AppCatalogEntry }) {
  // The error belongs to the catalogue as a whole and not to this app's entry.
  const { error } = catalogOf(runtime);
  const { description, subtitle, title } = app;
  const focusSuccessor = useFocusSuccessor();
  // Stands in three places: under the title when there is no subtitle, among the facts, and in the
  // text that replaces a missing description. An app "Notes" with neither publisher nor
  // description reads "Notes by You."
  const developer = app.publisher ?? t`You`;
  // Built apart because it goes into the head of the page and not into its content.
  const back = (
    <Back left={<ArrowLeftIcon size={14} />} onClick={() => runtime.apps.closeDetail()}>
      {t`Apps`}
    </Back>
  );
  return (
    <PanelPage head={back}>
      <Head {...focusSuccessor}>
        <CatalogAppIcon app={app} size={48} />
        <Names>
          <PageTitle>{title}</PageTitle>
          <PageDescription>{subtitle ?? developer}</PageDescription>
        </Names>
        <AppActions app={app} />
      </Head>
      <CardDivider />
      {error && <AppError role="alert">{error}</AppError>}
      <StrangersMarkdown text={description ?? t`${title} by ${developer}.`} />
      <SectionHeading>{t`Information`}</SectionHeading>
      <Facts>
        <Fact name={t`Developer`}>{developer}</Fact>
        <Fact name={t`Version`}>{app.version}</Fact>
        <Fact name={t`Last updated`}>{dateText(app.publishedAt)}</Fact>
        <Fact name={t`Created`}>{dateText(app.createdAt)}</Fact>
        <Fact name={t`Installs`}>
          <DownloadSimpleIcon size={14} />
          {formatCount(app.installCount)}
        </Fact>
      </Facts>
    </PanelPage>
  );
});

/**
 * Picks the buttons from three facts about the app: whether it is installed, can be opened and is
 * the user's own.
 */
function AppActions({ app }: { app: AppCatalogEntry }) {
  const catalog = catalogOf(runtime);
  const { busy, canOpen, catalogId, installed, isOwned } = app;
  // Returns early, so everything below may take the app as installed. While busy, the button
  // carries the loading text; otherwise the && gives false.
  if (!installed) {
    return (
      <PrimaryButton
        $size="lg"
        loading={busy && t`Installing…`}
        onClick={() => void catalog.install(catalogId)}
      >
        {t`Install`}
      </PrimaryButton>
    );
  }
  // The user's own app gets "Open" even if canOpen is false, and no menu. Someone else's app has
  // the menu with "Uninstall" and gets "Open" only if canOpen is true, so an installed app is left
  // with at least one of the two.
  return (
    <>
      {(canOpen || isOwned) && (
        <PrimaryButton $size="lg" onClick={() => catalog.openApp(catalogId)}>
          {t`Open`}
        </PrimaryButton>
      )}
      {!isOwned && (
        <OptionsMenu label={t`App options`}>
          <BrowserMenuItem danger onSelect={() => runtime.apps.requestUninstall(catalogId)}>
            {t`Uninstall`}
          </BrowserMenuItem>
        </OptionsMenu>
      )}
    </>
  );
}

/** Nothing for what the app does not say. */
function Fact({ name, children }: { name: string; children: ReactNode }) {
  // Drops the name together with the value, so no label stands alone. The row for installs passes
  // an icon and a text, which arrive as an array and count as present, so it shows even at zero
  // installs.
  if (!children) return null;
  return (
    <>
      <dt>{name}</dt>
      <dd>{children}</dd>
    </>
  );
}

/**
 * Null and 0 both count as no date. The null returned for them makes Fact leave out the row.
 */
function dateText(time: number | null): string | null {
  return time ? formatShortDate(time) : null;
}
