import { t } from "@lingui/core/macro";
import styled from "styled-components";
import { Button, PrimaryButton } from "../../components/button/button.tsx";
import { FormError } from "../../components/form/form-error.tsx";
import { AppIcon } from "../../components/icon/app-icon.tsx";
import { DialogText } from "../../components/modal/dialog-speech.tsx";
import { ModalBody, ModalHeader } from "../../components/modal/modal-header.tsx";
import { smoothCorners } from "../../components/tokens/corners.ts";
import { oneLine } from "../../components/tokens/one-line.ts";
import { fontSizes, spacing } from "../../components/tokens/sizes.ts";
import { DialogFooter } from "../dialogs/dialog-buttons.ts";
import type { PanelContentProps } from "../panel-content.ts";

export interface ExtensionInstallFields {
  extensionName: string;
  extensionSubtitle: string | null;
  iconUrl: string | null;
  permissions: readonly string[];
  hostPermissions: readonly string[];
  /** What it may do is being fetched. */
  loading: boolean;
  installing: boolean;
  errorText: string | null;
  /** It can't run here, whatever the user wants. */
  isRefused: boolean;
}

const iconSize = 40;

const Body = styled(ModalBody)`
  display: grid;
  grid-template-columns: minmax(0, 1fr);
  gap: ${spacing.xl}px;
`;

const Extension = styled.div`
  display: flex;
  align-items: center;
  gap: ${spacing.lg}px;
`;

const Tile = styled.span`
  flex: none;
  width: ${iconSize}px;
  height: ${iconSize}px;
  background: var(--fill-subtle);
  ${smoothCorners("12px")}
`;

const Texts = styled.div`
  min-width: 0;
  color: var(--text-muted);
  font-size: ${fontSizes.small}px;
`;

const Name = styled.div`
  color: var(--text-primary);
  font-size: ${fontSizes.body}px;
  font-weight: 600;
  overflow-wrap: anywhere;
`;

const Subtitle = styled.div`
  ${oneLine}
`;

const Permissions = styled.div`
  display: grid;
  gap: ${spacing.lg}px;
  padding: ${spacing.lg}px ${spacing.xl}px;
  border: 1px solid var(--border);
  background: var(--fill-faint);
  color: var(--text-secondary);
  font-size: ${fontSizes.small}px;
  line-height: 1.5;
  user-select: text;
  ${smoothCorners("14px")}

  h3 {
    color: var(--text-primary);
    font-size: ${fontSizes.small}px;
    font-weight: 600;
  }

  ul {
    margin: 0;
    padding-left: ${spacing.xl}px;
  }

  li {
    overflow-wrap: anywhere;
  }
`;

/** Asks before an extension comes into the browser, and says what it will be able to do. */
export function ExtensionInstall(props: ExtensionInstallFields & PanelContentProps) {
  const { extensionName, extensionSubtitle, iconUrl, permissions, hostPermissions } = props;
  const { loading, installing, errorText, isRefused, onAction } = props;
  const close = () => onAction({ type: "close" });
  const hasList = !loading && permissions.length + hostPermissions.length > 0;
  const busyLabel = loading ? t`Loading details...` : t`Installing extension...`;
  return (
    <>
      <ModalHeader title={t`Install extension`} onClose={close} />
      <Body>
        <Extension>
          <AppIcon iconUrl={iconUrl} size={iconSize} fallbackNode={<Tile />} />
          <Texts>
            <Name>{extensionName}</Name>
            <Subtitle>{extensionSubtitle || t`Chrome Web Store extension`}</Subtitle>
          </Texts>
        </Extension>
        <DialogText>
          {loading
            ? t`Loading extension details...`
            : t`Add this Chrome Web Store extension to the Tovane browser.`}
        </DialogText>
        {hasList && (
          <Permissions>
            <PermissionList title={t`Permissions`} entries={permissions} />
            <PermissionList title={t`Site access`} entries={hostPermissions} />
          </Permissions>
        )}
        <FormError text={errorText} />
      </Body>
      <DialogFooter>
        <Button onClick={close}>{isRefused ? t`Close` : t`Cancel`}</Button>
        {!isRefused && (
          <PrimaryButton
            loading={(loading || installing) && busyLabel}
            onClick={() => onAction({ type: "install" })}
          >
            {t`Install extension`}
          </PrimaryButton>
        )}
      </DialogFooter>
    </>
  );
}

function PermissionList({ title, entries }: { title: string; entries: readonly string[] }) {
  if (entries.length === 0) return null;
  return (
    <section>
      <h3>{title}</h3>
      <ul>
        {entries.map((entry) => (
          <li key={entry}>{entry}</li>
        ))}
      </ul>
    </section>
  );
}
