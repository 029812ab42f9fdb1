import { t } from "@lingui/core/macro";
import { HourglassIcon } from "@phosphor-icons/react/Hourglass";
import { WarningIcon } from "@phosphor-icons/react/Warning";
import { observer } from "mobx-react-lite";
import type { ReactNode } from "react";
import styled from "styled-components";
import { API_URL } from "#shared/build-settings/build-settings.ts";
import { INSTALL_URL, linksOwnMachineAlone } from "#shared/build-settings/public-addresses.ts";
import { formatHours, formatMinutes } from "#shared/locale/durations.ts";
import type { GateView } from "#shared/runtime/computers/card/gate-view.ts";
import { exactServiceUrl } from "#shared/url/own-addresses.ts";
import { CopyableValue } from "../../../components/form/copyable-value.tsx";
import { FieldCaption, FieldGroup } from "../../../components/form/field-parts.tsx";
import { nowByTheMinute } from "../../../components/minute-clock.ts";
import { Spinner } from "../../../components/spinner/spinner.tsx";
import { bodyLineHeight, fontSizes, spacing } from "../../../components/tokens/sizes.ts";

/** Its icon and texts stand below those of the card's header. */
const Notice = styled.div`
  display: grid;
  grid-template-columns: 32px minmax(0, 1fr);
  align-items: center;
  gap: ${spacing.sm}px ${spacing.lg}px;
  color: var(--text-secondary);
  font-size: ${fontSizes.small}px;
  line-height: ${bodyLineHeight};
  overflow-wrap: anywhere;

  > :first-child {
    justify-self: center;
  }

  p {
    grid-column: 2;
  }
`;

const Title = styled.span`
  color: var(--text-primary);
  font-size: ${fontSizes.body}px;
`;

const Commands = styled.div`
  display: grid;
  grid-template-columns: minmax(0, 1fr);
  gap: ${spacing.lg}px;
`;

interface GateNoticeProps {
  icon: ReactNode;
  title: string;
  subtitle?: string;
}

/** Why a computer can't be used yet. */
export function GateNotice({ icon, title, subtitle }: GateNoticeProps) {
  return (
    <Notice role="status">
      {icon}
      <Title>{title}</Title>
      {subtitle && <p>{subtitle}</p>}
    </Notice>
  );
}

/** What stands in the card of a computer that is not there yet. */
export function ProvisioningNotice({ gate }: { gate: Exclude<GateView, { kind: "ready" }> }) {
  if (gate.kind === "failed") {
    return (
      <GateNotice
        icon={<WarningIcon size={16} color="var(--warning)" />}
        title={t`Provisioning failed`}
        subtitle={
          gate.message ||
          t`The provider could not finish setting up this computer. Delete it and try again.`
        }
      />
    );
  }
  if (gate.payload) return <InstallCommands {...gate.payload} />;
  return (
    <GateNotice
      icon={<Spinner size={14} />}
      title={gate.message || t`Preparing computer…`}
      subtitle={t`Setting up the underlying compute. This usually takes under a minute.`}
    />
  );
}

interface InstallCommandsProps {
  token: string;
  expiresAt: number;
}

/** The commands that link another machine. They stay when the token has run out, so that none vanishes as it is copied. */
const InstallCommands = observer(function InstallCommands({
  token,
  expiresAt,
}: InstallCommandsProps) {
  const remaining = expiresAt - nowByTheMinute();
  const url = exactServiceUrl(new URL(INSTALL_URL, API_URL).href);
  const commands: [system: string, command: string][] = [
    ["macOS / Linux", `curl -fsSL ${url} | sh -s -- --token ${token}`],
  ];
  if (!linksOwnMachineAlone) {
    // The script takes the token: "iex" would take it for an option of its own.
    const script = `& ([scriptblock]::Create((irm ${url}/win))) --token ${token}`;
    commands.push(["Windows", `powershell -ExecutionPolicy Bypass -c "${script}"`]);
  }
  return (
    <Commands>
      <GateNotice
        icon={
          remaining > 0 ? (
            <HourglassIcon size={16} />
          ) : (
            <WarningIcon size={16} color="var(--warning)" />
          )
        }
        title={expiryLabel(remaining)}
        subtitle={
          linksOwnMachineAlone
            ? t`Run this command on the machine on which the service runs. No other one can be linked.`
            : t`Run one of the commands below on the target machine to link it. On macOS, a local user on that Mac must later approve Accessibility and Screen recording in System Settings.`
        }
      />
      {commands.map(([system, command]) => (
        <FieldGroup key={system} role="group" aria-label={system}>
          <FieldCaption>{system}</FieldCaption>
          <CopyableValue monospace text={command} copy={command} />
        </FieldGroup>
      ))}
    </Commands>
  );
});

function expiryLabel(remainingMs: number): string {
  if (remainingMs <= 0) return t`Expired`;
  const minutes = Math.floor(remainingMs / 60_000);
  const [hours, rest] = [Math.floor(minutes / 60), formatMinutes(minutes % 60)];
  const duration = hours > 0 ? `${formatHours(hours)} ${rest}` : rest;
  return t`Expires in ${duration}`;
}
