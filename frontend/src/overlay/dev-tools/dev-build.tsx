import { t } from "@lingui/core/macro";
import { AppWindowIcon } from "@phosphor-icons/react/AppWindow";
import { ArrowCounterClockwiseIcon } from "@phosphor-icons/react/ArrowCounterClockwise";
import { BellIcon } from "@phosphor-icons/react/Bell";
import { CubeIcon } from "@phosphor-icons/react/Cube";
import { DesktopIcon } from "@phosphor-icons/react/Desktop";
import { DownloadSimpleIcon } from "@phosphor-icons/react/DownloadSimple";
import { PaletteIcon } from "@phosphor-icons/react/Palette";
import { PlayIcon } from "@phosphor-icons/react/Play";
import { PulseIcon } from "@phosphor-icons/react/Pulse";
import { TextAlignLeftIcon } from "@phosphor-icons/react/TextAlignLeft";
import { TrashIcon } from "@phosphor-icons/react/Trash";
import { WarningIcon } from "@phosphor-icons/react/Warning";
import { WarningCircleIcon } from "@phosphor-icons/react/WarningCircle";
import type { ReactNode } from "react";
import styled from "styled-components";
import type {
  ComputerProbe,
  DevBuildAction,
  DevBuildFields,
} from "#shared/types/developer-menu.ts";
import { choiceRowStyle } from "../../components/list/choice-row-style.ts";
import { smoothCorners } from "../../components/tokens/corners.ts";
import { oneLine } from "../../components/tokens/one-line.ts";
import { fontSizes, spacing } from "../../components/tokens/sizes.ts";
import type { PanelContentProps } from "../panel-content.ts";

const Menu = styled.div`
  width: 270px;
  max-height: min(100vh - 32px, var(--radix-popover-content-available-height, 100vh));
  padding: ${spacing.sm}px;
  overflow: hidden auto;
  color: var(--text-primary);
  font-size: ${fontSizes.small}px;

  h2 {
    padding: ${spacing.sm}px ${spacing.md}px;
    color: var(--text-muted);
    font-size: 11px;
    font-weight: 500;
  }

  summary + div {
    padding-left: ${spacing.md}px;
  }

  summary {
    list-style: none;
  }

  summary::after {
    content: "›" / "";
    color: var(--text-muted);
    transition: rotate 150ms;
  }

  details[open] > summary::after {
    rotate: 90deg;
  }
`;

const Row = styled.button.attrs({ type: "button" })`
  ${choiceRowStyle}

  &:is(:hover, :focus-visible) {
    background: var(--fill-hover);
  }

  > svg {
    flex: none;
    color: var(--text-muted);
  }

  > span {
    flex: 1;
    min-width: 0;
    overflow-wrap: anywhere;
  }

  > small {
    flex: none;
    max-width: 50%;
    color: var(--text-muted);
    font-size: 11px;
    ${oneLine}
  }
`;

/** Shows a state and takes no press: its row does. */
const SwitchMark = styled.i`
  flex: none;
  width: 22px;
  height: 12px;
  border: 2px solid transparent;
  border-radius: 6px;
  background: var(--fill-hover);

  &::before {
    content: "";
    display: block;
    width: 8px;
    height: 8px;
    border-radius: 50%;
    background: var(--on-media-text);
    transition: translate 150ms;
  }

  [aria-checked="true"] > & {
    background: var(--blue);
  }

  [aria-checked="true"] > &::before {
    translate: 10px;
  }
`;

const Details = styled.dl`
  display: grid;
  gap: ${spacing.sm}px;
  margin-block: ${spacing.sm}px;
  padding: ${spacing.field}px ${spacing.md}px;
  border-block: 1px solid var(--border);

  dt {
    color: var(--text-muted);
    font-size: 11px;
  }

  dd {
    margin: 0;
    overflow-wrap: anywhere;
  }
`;

const BuildRows = styled.dl`
  display: grid;
  grid-template-columns: auto 1fr;
  gap: ${spacing.sm}px ${spacing.lg}px;
  padding: ${spacing.field}px ${spacing.md}px;

  dt {
    color: var(--text-muted);
  }

  dd {
    margin: 0;
    font-family: var(--font-mono);
    text-align: right;
    overflow-wrap: anywhere;
    user-select: text;
  }
`;

const Computer = styled.div`
  padding: ${spacing.field}px ${spacing.md}px;

  p {
    color: var(--text-muted);
  }

  > div {
    display: flex;
    flex-wrap: wrap;
    gap: ${spacing.sm}px;
    margin-top: ${spacing.field}px;
  }

  button {
    padding: ${spacing.xs}px ${spacing.field}px;
    border: 0;
    background: var(--fill-subtle);
    color: inherit;
    font-size: 11px;
    ${smoothCorners("var(--radius-sm)")}

    &:is(:hover, :focus-visible) {
      background: var(--fill-hover);
    }
  }

  pre {
    max-height: 150px;
    margin-top: ${spacing.field}px;
    padding: ${spacing.field}px;
    overflow: auto;
    background: var(--fill-subtle);
    font: 11px / 1.4 var(--font-mono);
    white-space: pre-wrap;
    overflow-wrap: anywhere;
    user-select: text;
    ${smoothCorners("var(--radius-sm)")}
  }
`;

type Send = (action: DevBuildAction) => void;

/** The developers' menu: tries what is seldom seen, and tells what runs here. */
export function DevBuild({ onAction, ...fields }: DevBuildFields & PanelContentProps) {
  const { context } = fields;
  const send: Send = onAction;
  return (
    <Menu>
      <h2>{fields.title}</h2>
      {fields.showDesignSystem && (
        <Entry
          icon={<PaletteIcon size={14} />}
          label={t`Design System`}
          onClick={() => send({ type: "open-design-system" })}
        />
      )}
      {context && context.sections.length > 0 && <ContextGroup context={context} send={send} />}
      <Previews controlsLayout={fields.controlsLayout} send={send} />
      <Diagnostics {...fields} send={send} />
      <Group title={t`Data`}>
        <Entry
          icon={<TrashIcon size={14} />}
          label={fields.clearDataLabel}
          onClick={() => send({ type: "clear-local-data" })}
        />
      </Group>
      <Group title={t`Build info`}>
        <BuildRows>
          <dt>{t`Version`}</dt>
          <dd>{fields.version}</dd>
          <dt>{t`Mode`}</dt>
          <dd>{fields.mode}</dd>
          <dt>{t`Desktop`}</dt>
          <dd>{fields.runtimeVersion}</dd>
          <dt>Chrome</dt>
          <dd>{fields.chromeVersion}</dd>
        </BuildRows>
      </Group>
    </Menu>
  );
}

function Group({ title, children }: { title: string; children: ReactNode }) {
  return (
    <details>
      <Row as="summary">
        <span>{title}</span>
      </Row>
      <div>{children}</div>
    </details>
  );
}

interface EntryProps {
  icon: ReactNode;
  label: string;
  detail?: string;
  hint?: string;
  /** Makes it a switch. */
  isOn?: boolean;
  onClick(): void;
}

function Entry({ icon, label, detail, hint, isOn, onClick }: EntryProps) {
  const isSwitch = isOn !== undefined;
  return (
    <Row
      role={isSwitch ? "switch" : undefined}
      aria-checked={isOn}
      title={hint}
      onClick={() => onClick()}
    >
      {icon}
      <span>{label}</span>
      {isSwitch ? <SwitchMark /> : detail && <small>{detail}</small>}
    </Row>
  );
}

interface ContextGroupProps {
  context: NonNullable<DevBuildFields["context"]>;
  send: Send;
}

/** What the tab before the user offers. */
function ContextGroup({ context, send }: ContextGroupProps) {
  return (
    <Group title={context.title}>
      {context.sections.map((section) => (
        <Group key={section.id} title={section.title}>
          {section.items.map((item) => (
            <Entry
              key={item.id}
              icon={<PlayIcon size={14} />}
              label={item.label}
              hint={item.hint}
              detail={item.status}
              isOn={item.kind === "toggle" ? Boolean(item.active) : undefined}
              onClick={() => send({ type: "context-item", sectionId: section.id, itemId: item.id })}
            />
          ))}
        </Group>
      ))}
    </Group>
  );
}

function Previews({ controlsLayout, send }: { controlsLayout: string; send: Send }) {
  const updates = { pre: t`Update toast (pre)`, post: t`Update toast (post)` } as const;
  const toasts = {
    actions: t`Test toast (actions)`,
    undo: t`Test toast (undo)`,
    error: t`Test toast (error)`,
  } as const;
  return (
    <Group title={t`UI previews`}>
      <Entry
        icon={<AppWindowIcon size={14} />}
        label={t`Window controls`}
        detail={controlsLayout}
        onClick={() => send({ type: "cycle-controls-layout" })}
      />
      <Entry
        icon={<WarningIcon size={14} />}
        label={t`Error screen`}
        onClick={() => send({ type: "trigger-error" })}
      />
      <Group title={t`Notifications`}>
        {keysOf(updates).map((variant) => (
          <Entry
            key={variant}
            icon={<DownloadSimpleIcon size={14} />}
            label={updates[variant]}
            onClick={() => send({ type: "mock-update-toast", variant })}
          />
        ))}
        {keysOf(toasts).map((variant) => (
          <Entry
            key={variant}
            icon={toastIcons[variant]}
            label={toasts[variant]}
            onClick={() => send({ type: "test-toast", variant })}
          />
        ))}
      </Group>
    </Group>
  );
}

const toastIcons = {
  actions: <BellIcon size={14} />,
  undo: <ArrowCounterClockwiseIcon size={14} />,
  error: <WarningCircleIcon size={14} />,
};

function Diagnostics({ send, ...fields }: DevBuildFields & { send: Send }) {
  return (
    <Group title={t`Diagnostics`}>
      <Entry
        icon={<PulseIcon size={14} />}
        label={t`Stream debug`}
        isOn={fields.streamDebug}
        onClick={() => send({ type: "toggle-stream-debug" })}
      />
      <Entry
        icon={<TextAlignLeftIcon size={14} />}
        label={fields.promptLabel}
        onClick={() => send({ type: "open-system-prompt" })}
      />
      <Entry
        icon={<CubeIcon size={14} />}
        label={t`Space and kernel`}
        onClick={() => send({ type: "toggle-space" })}
      />
      {fields.showSpace && <SpaceDetails {...fields} />}
      <Entry
        icon={<DesktopIcon size={14} />}
        label={t`Computer`}
        detail={fields.computerStatus}
        onClick={() => send({ type: "toggle-computer" })}
      />
      {fields.showComputer && <ComputerDetails {...fields} send={send} />}
    </Group>
  );
}

function SpaceDetails(fields: DevBuildFields) {
  const { currentSpaceName, currentSpaceId, sandboxSummary, spaceLoading } = fields;
  const id = currentSpaceId?.slice(0, 8);
  return (
    <Details>
      <div>
        <dt>{t`Current space`}</dt>
        <dd>{currentSpaceName ?? t`No space selected`}</dd>
        <dd>{id ? `${id}...` : "null"}</dd>
      </div>
      <div>
        <dt>{t`Cloud computer`}</dt>
        <dd>{sandboxSummary}</dd>
      </div>
      <div>
        <dt>{t`Store`}</dt>
        <dd>
          {spaceLoading ? t`Loading` : t`Ready`} · {id ?? "—"}
        </dd>
      </div>
    </Details>
  );
}

function ComputerDetails(fields: DevBuildFields & { send: Send }) {
  const { computerStatus, consecutiveFailures, computerLog, send } = fields;
  const probes: Record<ComputerProbe, string> = {
    reconnect: t`Reconnect`,
    "push-creds": t`Push creds`,
    "exec-echo": t`Exec echo`,
    "list-root": t`List /`,
    "list-terminals": t`Terminals`,
  };
  return (
    <Computer>
      <p>
        {computerStatus}
        {consecutiveFailures > 0 && ` ${t`${consecutiveFailures} failures`}`}
      </p>
      <div>
        {keysOf(probes).map((action) => (
          <button
            key={action}
            type="button"
            onClick={() => send({ type: "computer-action", action })}
          >
            {probes[action]}
          </button>
        ))}
      </div>
      {computerLog && <pre>{computerLog}</pre>}
    </Computer>
  );
}

function keysOf<Key extends string>(record: Readonly<Record<Key, unknown>>): Key[] {
  return Object.keys(record) as Key[];
}
