import { t } from "@lingui/core/macro";
import { ArrowSquareOutIcon } from "@phosphor-icons/react/ArrowSquareOut";
import { CheckCircleIcon } from "@phosphor-icons/react/CheckCircle";
import styled from "styled-components";
import { APP_ENV } from "#shared/build-settings/build-settings.ts";
import { PlainButton } from "../../components/button/button.tsx";
import { DialogText } from "../../components/modal/dialog-speech.tsx";
import { ModalBody, ModalHeader } from "../../components/modal/modal-header.tsx";
import { fontSizes, spacing } from "../../components/tokens/sizes.ts";
import { Tooltip } from "../../components/tooltip/tooltip.tsx";
import type { PanelContentProps } from "../panel-content.ts";

const Rows = styled.div`
  display: grid;
  gap: ${spacing.md}px;
  margin-top: ${spacing.xl}px;
`;

const Row = styled.div`
  display: flex;
  align-items: center;
  gap: ${spacing.md}px;
  color: var(--text-primary);
  font-size: ${fontSizes.body}px;
`;

const Label = styled.span`
  flex: 1;
`;

const Mark = styled.span`
  display: flex;
  color: var(--warning);

  &[data-synced] {
    color: var(--success);
  }
`;

const Ring = styled.span`
  box-sizing: border-box;
  width: 18px;
  height: 18px;
  border: 2px solid var(--text-muted);
  border-radius: 50%;
`;

interface DesktopPermissionsProps extends PanelContentProps {
  accessibility: boolean;
  screenRecording: boolean;
  /** The service knows of them as they are. */
  synced: boolean;
}

/** Leads to what the system has its user allow, before the agent can see and use the desktop. */
export function DesktopPermissions(props: DesktopPermissionsProps) {
  const { accessibility, screenRecording, synced, onAction } = props;
  const daemonName = daemonDisplayName(APP_ENV);
  return (
    <>
      <ModalHeader title={t`Desktop permissions`} onClose={() => onAction({ type: "close" })} />
      <ModalBody>
        <DialogText>{t`Open each setting below and enable ${daemonName} in the list.`}</DialogText>
        <Rows>
          <PermissionRow
            label={t`Accessibility`}
            isGranted={accessibility}
            isSynced={synced}
            onOpen={() => onAction({ type: "open-accessibility" })}
          />
          <PermissionRow
            label={t`Screen recording`}
            isGranted={screenRecording}
            isSynced={synced}
            onOpen={() => onAction({ type: "open-screen-recording" })}
          />
        </Rows>
      </ModalBody>
    </>
  );
}

interface PermissionRowProps {
  label: string;
  isGranted: boolean;
  isSynced: boolean;
  onOpen(): void;
}

function PermissionRow({ label, isGranted, isSynced, onOpen }: PermissionRowProps) {
  const granted = isSynced ? t`Permission granted` : t`Permission granted, syncing with server…`;
  const state = isGranted ? granted : t`Permission not granted`;
  return (
    <Row role="group" aria-label={label}>
      <Tooltip content={state}>
        <Mark role="img" aria-label={state} data-synced={isSynced || undefined}>
          {isGranted ? <CheckCircleIcon size={18} weight="fill" /> : <Ring />}
        </Mark>
      </Tooltip>
      <Label>{label}</Label>
      <PlainButton right={<ArrowSquareOutIcon size={14} />} onClick={onOpen}>
        {t`Open`}
      </PlainButton>
    </Row>
  );
}

/** As the system lists it, which can hold the daemons of several builds. */
function daemonDisplayName(environment: string): string {
  if (environment === "prod") return "Tovane Daemon";
  return `Tovane Daemon ${environment.charAt(0).toUpperCase()}${environment.slice(1)}`;
}
