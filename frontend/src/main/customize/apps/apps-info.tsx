/*
 * Provides a link that opens the panel about apps, and the host that shows it. The two are joined
 * only by the open flag in the shared catalogue, so they may stand in different places, but the
 * link has a visible effect only while a host is mounted.
 */
import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import styled from "styled-components";
import { catalogOf } from "#shared/runtime/apps/catalog/app-catalog.ts";
import { PanelContentKey } from "#shared/types/overlay.ts";
import { OverlayModal } from "../../../components/overlay/overlay-modal.tsx";
import { runtime } from "../../../runtime.ts";

/**
 * A real button stripped to look like text, so the keyboard reaches it. With the outline gone, the
 * underline is what shows focus.
 */
const TextLink = styled.button`
  padding: 0;
  border: 0;
  outline: none;
  background: none;
  color: var(--blue);
  font: inherit;

  &:is(:hover, :focus-visible) {
    text-decoration: underline;
  }
`;

export function AppsInfoLink() {
  return (
    <TextLink type="button" onClick={() => catalogOf(runtime).openInfoModal()}>
      {t`Learn more about apps`}
    </TextLink>
  );
}

/** The panel that it opens. */
export const AppsInfoHost = observer(function AppsInfoHost() {
  const { locale, panes } = runtime;
  const catalog = catalogOf(runtime);
  return (
    <OverlayModal
      open={catalog.infoModalOpen}
      contentKey={PanelContentKey.AppsInfo}
      contentProps={{}}
      maxWidth={880}
      onAction={({ type }) => {
        // Any action closes the panel, and this one also opens the docs. The navigation is not
        // awaited, so the panel does not stay open until the page has loaded.
        if (type === "open-docs") void panes.navigation.smartOpenUrl(locale.docsUrl());
        catalog.closeInfoModal();
      }}
      onOpenChange={() => catalog.closeInfoModal()}
    />
  );
});
