/*
 * Tells why an app has no preview at the moment and offers what can be done about it. The issue
 * decides the layout: "slots-full" gives a retry and the running apps that can be stopped, while
 * "simple" gives the issue's own actions, with a choice of computer before them if it asks for
 * one. Handlers come from the issue, and the choice and the stopping go through the stores of the
 * open app. Those stores are observed, so the panel follows them without state of its own.
 */
import { t } from "@lingui/core/macro";
import { ArrowClockwiseIcon } from "@phosphor-icons/react/ArrowClockwise";
import { StopIcon } from "@phosphor-icons/react/Stop";
import { WarningIcon } from "@phosphor-icons/react/Warning";
import { WarningCircleIcon } from "@phosphor-icons/react/WarningCircle";
import { observer } from "mobx-react-lite";
import styled from "styled-components";
import { formatRelativeAge } from "#shared/locale/relative-age.ts";
import type { AppCheckoutComputer } from "#shared/runtime/apps/app-tab/app-checkout-computer.ts";
import type { OpenApp } from "#shared/runtime/apps/app-tab/open-app.ts";
import {
  type IssueAction,
  isFailureIssue,
  type PreviewIssue,
} from "#shared/runtime/apps/app-tab/preview-issue.ts";
import { computerTypeLabel } from "#shared/runtime/computers/computer-kinds.ts";
import { Button, PrimaryButton, SecondaryButton } from "../../components/button/button.tsx";
import { ComputerIcon } from "../../components/icon/computer-icon.tsx";
import { CardRow } from "../../components/page/card.ts";
import { ListRowSubtitle, ListRowText, ListRowTitle } from "../../components/page/list-row.tsx";
import { Select } from "../../components/select/select.tsx";
import { spacing } from "../../components/tokens/sizes.ts";
import { PanelText, PanelTitle } from "../panel-text.ts";

const Actions = styled.div`
  display: flex;
  flex-wrap: wrap;
  justify-content: center;
  gap: ${spacing.md}px;
`;

const Picker = styled.div`
  display: grid;
  gap: ${spacing.md}px;
  justify-items: center;
  width: min(280px, 100%);
`;

/**
 * The column may shrink to 0, so a long app name can't push the list wider than 400px or than the
 * panel.
 */
const RunningApps = styled.div`
  display: grid;
  grid-template-columns: minmax(0, 1fr);
  gap: ${spacing.md}px;
  width: min(400px, 100%);
  margin-top: ${spacing.md}px;

  button {
    align-self: center;
  }
`;

/** Why an app can't be tried now, and what helps. */
export const PreviewIssuePanel = observer(function PreviewIssuePanel(props: {
  app: OpenApp;
  /**
   * A failure of kind "simple" gets the red circle. Full slots get the orange triangle whatever
   * `isFailureIssue` says, since both conditions must hold.
   */
  issue: PreviewIssue;
}) {
  const { app, issue } = props;
  const { computer } = app;
  // With no eligible computer, the button to the settings waits for `computerSettings.isRead`.
  // Without that check it could flash up while the computers are still being read. The issue's
  // actions aren't drawn in this case, as they need a computer.
  const { computerSettings, settings } = app.runtime;
  return (
    <>
      {isFailureIssue(issue) && issue.kind === "simple" ? (
        <WarningCircleIcon size={32} color="var(--error)" />
      ) : (
        <WarningIcon size={32} color="var(--orange)" />
      )}
      <PanelTitle>{issue.title}</PanelTitle>
      <PanelText>{issue.description}</PanelText>
      {issue.kind === "slots-full" && (
        <>
          <Button
            $size="lg"
            left={<ArrowClockwiseIcon size={14} />}
            onClick={() => issue.onRetry()}
          >
            {t`Try again`}
          </Button>
          <RunningAppList app={app} issue={issue} />
        </>
      )}
      {issue.kind === "simple" &&
        (issue.showComputerPicker ? (
          computer.eligibleComputers.length > 0 ? (
            <ComputerPicker computer={computer} actions={issue.actions} />
          ) : (
            computerSettings.isRead && (
              // There one is added, or woken.
              <Button $size="lg" onClick={() => settings.open("computers")}>
                {t`Show computers`}
              </Button>
            )
          )
        ) : (
          <Actions>
            {issue.actions.map((action) => (
              <ActionButton key={action.label} action={action} />
            ))}
          </Actions>
        ))}
    </>
  );
});

const ComputerPicker = observer(function ComputerPicker(props: {
  computer: AppCheckoutComputer;
  /**
   * Their labels serve as React keys here and in the panel, so two actions of one issue must not
   * share a label.
   */
  actions: readonly IssueAction[];
}) {
  const { computer, actions } = props;
  // A computer without a label, or with an empty one, goes by the first 8 characters of its id:
  // "a1b2c3d4-e5f6" is listed as "a1b2c3d4".
  const options = computer.eligibleComputers.map(({ id, label, platform, type }) => ({
    value: id,
    label: label || id.slice(0, 8),
    subtitle: computerTypeLabel(type, platform),
    icon: <ComputerIcon type={type ?? ""} platform={platform ?? ""} />,
  }));
  // Until a computer is chosen, the actions are disabled on top of what the issue says. This is
  // done on a copy, so the issue's own action stays as it is.
  return (
    <Picker>
      <Select
        value={computer.cloneComputerId}
        options={options}
        onChange={(id) => computer.pickComputer(id)}
        placeholder={t`Select computer`}
        aria-label={t`Computer`}
      />
      <Actions>
        {actions.map((action) => (
          <ActionButton
            key={action.label}
            action={{ ...action, disabled: action.disabled || !computer.cloneComputerId }}
          />
        ))}
      </Actions>
    </Picker>
  );
});

function ActionButton({ action }: { action: IssueAction }) {
  const { disabled, handler, label, loading, variant } = action;
  // A variant other than "secondary", or none, gives the primary button. The name needs its
  // capital, since JSX takes a lowercase one for an HTML tag.
  const Member = variant === "secondary" ? SecondaryButton : PrimaryButton;
  return (
    <Member $size="lg" disabled={disabled} loading={loading} onClick={() => handler()}>
      {label}
    </Member>
  );
}

const RunningAppList = observer(function RunningAppList(props: {
  app: OpenApp;
  /**
   * Narrowed to the one kind of issue that this list is drawn for, which is what gives access to
   * `runningApps`.
   */
  issue: Extract<PreviewIssue, { kind: "slots-full" }>;
}) {
  const { preview } = props.app;
  return (
    <RunningApps>
      {props.issue.runningApps.map(({ appId, appName, startedAt }) => {
        // Asked per app, so stopping one leaves the buttons of the others enabled.
        const isStopping = preview.isStoppingApp(appId);
        // Kept in a local because the Lingui macro names the placeholder after it: the message
        // reads "Preview · started {age}", and a rename would change what translators see.
        const age = formatRelativeAge(startedAt);
        return (
          <CardRow key={appId}>
            <ListRowText>
              <ListRowTitle>{appName || t`Unnamed app`}</ListRowTitle>
              <ListRowSubtitle>{t`Preview · started ${age}`}</ListRowSubtitle>
            </ListRowText>
            <Button
              left={<StopIcon size={12} weight="fill" />}
              disabled={isStopping}
              onClick={() => void preview.stopRunningApp(appId)}
            >
              {isStopping ? t`Stopping…` : t`Stop`}
            </Button>
          </CardRow>
        );
      })}
    </RunningApps>
  );
});
