/*
 * Shows an app from the catalog: first a panel with its icon and name, then its page once both the
 * launch address and an identity token are there. The catalog supplies both, and the component
 * remembers just whether its own request for a token succeeded. When the page fails to load, the
 * message and a retry button appear, while the page stays rendered with isShown off, so that Retry
 * reloads the same view.
 */
import { t } from "@lingui/core/macro";
import { WarningCircleIcon } from "@phosphor-icons/react/WarningCircle";
import { observer } from "mobx-react-lite";
import { useState } from "react";
import styled from "styled-components";
import type { OpenApp } from "#shared/runtime/apps/app-tab/open-app.ts";
import { pagelessText } from "#shared/runtime/apps/app-tab/preview-phase.ts";
import { catalogOf } from "#shared/runtime/apps/catalog/app-catalog.ts";
import { appLoaderUrl } from "#shared/url/app-identity-keys.ts";
import { PrimaryButton } from "../../components/button/button.tsx";
import { AppIcon } from "../../components/icon/app-icon.tsx";
import { SpinnerRing } from "../../components/spinner/spinner-ring.tsx";
import { spacing } from "../../components/tokens/sizes.ts";
import { useLoadUntilThere } from "../../components/use-load-until-there.ts";
import { runtime } from "../../runtime.ts";
import { PanelText, PanelTitle } from "../panel-text.ts";
import { AppPage } from "./app-page.tsx";

const Surface = styled.div`
  position: relative;
  display: flex;
  flex: 1;
  flex-direction: column;
  align-items: center;
  justify-content: safe center;
  gap: ${spacing.lg}px;
  min-height: 0;
  padding: ${spacing.xl}px;
  overflow: auto;
`;

/** An app that others have built: there is nothing to preview and to manage, only its page. */
export const InstalledAppPage = observer(function InstalledAppPage({ app }: { app: OpenApp }) {
  const { appId, catalogEntry, name, preview } = app;
  const catalog = catalogOf(runtime);
  const url = catalog.resolvedLaunchFor(appId);
  // An app that has no catalog entry counts as having no page, so nothing is loaded for it.
  const hasPage = catalogEntry?.canOpen ?? false;
  // A token that was asked for earlier may have run out, and the page asks for it as soon as it opens.
  const [hasToken, setHasToken] = useState(false);
  // With an address but no token yet, the condition is true and the token is asked for; with both
  // it turns false. A null token leaves hasToken false, so the waiting goes on.
  useLoadUntilThere(hasPage && !(url && hasToken), async () => {
    setHasToken((await catalog.getLaunchIdentityToken(appId)) !== null);
  });
  // The return comes after the hooks, whose order must not depend on the entry.
  if (!catalogEntry) return null;
  if (url && hasToken) {
    const { loadError, view } = preview;
    return (
      <Surface>
        {loadError !== null && (
          <>
            <WarningCircleIcon size={32} color="var(--error)" />
            <PanelTitle>{t`Couldn't load ${name}`}</PanelTitle>
            <PanelText role="alert">{loadError}</PanelText>
            <PrimaryButton $size="lg" onClick={() => view.reload()}>
              {t`Retry`}
            </PrimaryButton>
          </>
        )}
        <AppPage
          preview={preview}
          pageKey={0}
          url={preview.nativePage ? url : appLoaderUrl(url)}
          isShown={loadError === null}
        />
      </Surface>
    );
  }
  // Reached in two cases: the page is still awaited, with a spinner and the launch error if there
  // is one, or the app has no page and a text says so.
  return (
    <Surface>
      <AppIcon appId={appId} appName={name} iconUrl={catalogEntry.iconUrl} size={48} />
      <PanelTitle>{name}</PanelTitle>
      {hasPage && <SpinnerRing size={32} />}
      <PanelText role="status">{hasPage ? catalog.launchErrorOf(appId) : pagelessText()}</PanelText>
    </Surface>
  );
});
