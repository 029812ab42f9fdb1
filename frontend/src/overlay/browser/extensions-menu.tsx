import { t } from "@lingui/core/macro";
import { DotsThreeIcon } from "@phosphor-icons/react/DotsThree";
import { PushPinIcon } from "@phosphor-icons/react/PushPin";
import { PuzzlePieceIcon } from "@phosphor-icons/react/PuzzlePiece";
import type { MouseEvent } from "react";
import styled from "styled-components";
import type { SiteAccessMode } from "#shared/types/extensions.ts";
import { Button } from "../../components/button/button.tsx";
import { IconButton } from "../../components/button/icon-button.tsx";
import { AppIcon } from "../../components/icon/app-icon.tsx";
import { Card, CardTitleRow } from "../../components/page/card.ts";
import { Select } from "../../components/select/select.tsx";
import { oneLine } from "../../components/tokens/one-line.ts";
import { fontSizes, spacing } from "../../components/tokens/sizes.ts";
import type { PopoverContentProps } from "../panel-content.ts";
import { PanelNote, PanelTitle } from "./panel-texts.ts";

export interface ExtensionsMenuEntry {
  browserExtensionId: string;
  title: string;
  iconUrl: string | null;
  hasPopup: boolean;
  pinned: boolean;
  siteAccessMode: SiteAccessMode;
  currentSiteAllowed: boolean;
}

export interface ExtensionsMenuFields {
  /** Null for a page that is of no site. */
  currentSiteLabel: string | null;
  extensions: readonly ExtensionsMenuEntry[];
}

export type ExtensionsMenuAction =
  | { type: "togglePin"; browserExtensionId: string; pinned: boolean }
  | { type: "showContextMenu"; browserExtensionId: string; x: number; y: number }
  | { type: "openPopup"; browserExtensionId: string }
  | { type: "setSiteAccess"; browserExtensionId: string; mode: SiteAccessMode };

const Panel = styled.div`
  display: flex;
  flex-direction: column;
  width: 480px;
  max-width: calc(100vw - 16px);
  max-height: min(520px, var(--radix-popover-content-available-height));
`;

const Header = styled.header`
  flex: none;
  padding: ${spacing.lg}px ${spacing.xl}px;
  border-bottom: 1px solid var(--border);
`;

const Note = styled(PanelNote)`
  ${oneLine}
`;

const List = styled.ul`
  display: grid;
  grid-template-columns: minmax(0, 1fr);
  gap: ${spacing.md}px;
  min-height: 0;
  margin: 0;
  padding: ${spacing.lg}px;
  overflow: auto;
  list-style: none;
`;

const Empty = styled.div`
  padding: ${spacing.xl}px;
  text-align: center;
`;

const Extension = styled(Card)`
  display: grid;
  grid-template-columns: minmax(0, 1fr);
  gap: ${spacing.lg}px;
  padding: ${spacing.lg}px;
`;

const Texts = styled.div`
  flex: 1;
  min-width: 0;
`;

const Name = styled.h3`
  color: var(--text-primary);
  font-size: ${fontSizes.body}px;
  font-weight: 500;
  ${oneLine}
`;

const Access = styled.div`
  width: 140px;
`;

/** The installed extensions: what each may do on the site of the page, and where its button is. */
export function ExtensionsMenu(props: ExtensionsMenuFields & PopoverContentProps) {
  const { currentSiteLabel, extensions } = props;
  return (
    <Panel>
      <Header>
        <PanelTitle>{t`Extensions`}</PanelTitle>
        <Note>
          {currentSiteLabel
            ? t`Current site: ${currentSiteLabel}`
            : t`Open a page to manage site access`}
        </Note>
      </Header>
      {extensions.length === 0 ? (
        <Empty>
          <Name>{t`No extensions loaded`}</Name>
          <Note>{t`Installed extensions will appear here.`}</Note>
        </Empty>
      ) : (
        <List>
          {extensions.map((extension) => (
            <li key={extension.browserExtensionId}>
              <ExtensionCard extension={extension} {...props} />
            </li>
          ))}
        </List>
      )}
    </Panel>
  );
}

interface ExtensionCardProps extends ExtensionsMenuFields, PopoverContentProps {
  extension: ExtensionsMenuEntry;
}

function ExtensionCard({ extension, currentSiteLabel, onAction, onDismiss }: ExtensionCardProps) {
  const { browserExtensionId, title, iconUrl, hasPopup, pinned } = extension;
  const send = (action: ExtensionsMenuAction) => onAction(action);
  const showMore = (event: MouseEvent) => {
    event.preventDefault();
    const { clientX: x, clientY: y } = event;
    send({ type: "showContextMenu", browserExtensionId, x, y });
  };
  return (
    <Extension role="group" aria-label={title}>
      <CardTitleRow>
        <AppIcon iconUrl={iconUrl} size={24} fallbackNode={<PuzzlePieceIcon size={24} />} />
        <Texts>
          <Name>{title}</Name>
          <Note>
            {extension.currentSiteAllowed ? t`Allowed on this site` : t`Not allowed on this site`}
          </Note>
        </Texts>
        <IconButton
          $variant="plain"
          title={pinned ? t`Unpin extension` : t`Pin extension`}
          onClick={() => send({ type: "togglePin", browserExtensionId, pinned: !pinned })}
        >
          {pinned ? <PushPinIcon size={16} weight="fill" /> : <PushPinIcon size={16} />}
        </IconButton>
        <IconButton
          $variant="plain"
          title={t`More extension actions`}
          aria-haspopup="menu"
          onMouseDown={showMore}
          // A press of the pointer has been answered.
          onClick={(event) => event.detail === 0 && showMore(event)}
        >
          <DotsThreeIcon size={16} weight="bold" />
        </IconButton>
      </CardTitleRow>
      <CardTitleRow>
        <Button
          onClick={() => {
            send({ type: "openPopup", browserExtensionId });
            onDismiss();
          }}
        >
          {hasPopup ? t`Open` : t`Run`}
        </Button>
        <Access>
          <Select
            aria-label={t`Site access`}
            value={extension.siteAccessMode}
            options={accessOptions(currentSiteLabel !== null)}
            searchThreshold={3}
            onChange={(mode) =>
              send({ type: "setSiteAccess", browserExtensionId, mode: mode as SiteAccessMode })
            }
          />
        </Access>
      </CardTitleRow>
    </Extension>
  );
}

function accessOptions(hasSite: boolean) {
  return [
    { value: "on-click", label: t`On click` },
    { value: "this-site", label: t`This site`, disabled: !hasSite },
    { value: "all-sites", label: t`All sites` },
  ] satisfies { value: SiteAccessMode; label: string; disabled?: boolean }[];
}
