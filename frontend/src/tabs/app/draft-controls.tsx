/*
 * Chooses what the end of the toolbar offers on an app's way to its users: a status, sharing, and
 * one next action. DraftControls reads the draft and naming objects of the app; clicks go back to
 * them or to runDraftAction, and the changed state renders the controls again. Publishing may stop
 * at a prompt, which stays as long as draft.isConfirming holds and ends in confirmPublish or
 * cancelPublish.
 */
import { t } from "@lingui/core/macro";
import { ArrowClockwiseIcon } from "@phosphor-icons/react/ArrowClockwise";
import { ArrowDownIcon } from "@phosphor-icons/react/ArrowDown";
import { ArrowSquareOutIcon } from "@phosphor-icons/react/ArrowSquareOut";
import { ArrowUpIcon } from "@phosphor-icons/react/ArrowUp";
import { FloppyDiskIcon } from "@phosphor-icons/react/FloppyDisk";
import { GitMergeIcon } from "@phosphor-icons/react/GitMerge";
import { RocketLaunchIcon } from "@phosphor-icons/react/RocketLaunch";
import { ShareIcon } from "@phosphor-icons/react/Share";
import { TerminalWindowIcon } from "@phosphor-icons/react/TerminalWindow";
import { observer } from "mobx-react-lite";
import type { ReactNode } from "react";
import type { AppShareAction } from "#shared/runtime/apps/app-tab/live/share-panel.ts";
import type { OpenApp } from "#shared/runtime/apps/app-tab/open-app.ts";
import {
  canRunDraftAction,
  type DraftActionId,
  type DraftBar,
  runDraftAction,
} from "#shared/runtime/apps/app-tab/releases/draft-bar.ts";
import { PanelContentKey } from "#shared/types/overlay.ts";
import {
  BlueButton,
  Button,
  PrimaryButton,
  SecondaryButton,
} from "../../components/button/button.tsx";
import { ConfirmPrompt } from "../../components/overlay/confirm-prompt.tsx";
import { OverlayPopoverTrigger } from "../../components/popover/overlay-popover-trigger.tsx";
import { Tooltip } from "../../components/tooltip/tooltip.tsx";
import { DraftStatus } from "./draft-status.tsx";

/** Where an app stands on its way to its users, the next step, and its address once it is there. */
export const DraftControls = observer(function DraftControls({ app }: { app: OpenApp }) {
  const { draft, naming } = app;
  const { bar } = draft;
  // With an overlay and the action "open-published", showsAction is false and Share becomes the
  // primary button. With "publish" both show, and Share steps back to secondary. With no overlay
  // there is no Share button, and any action is shown.
  const canShare = naming.shareOverlay !== null;
  // Whoever can share the app can open it from there.
  const showsAction = bar !== null && !(canShare && bar.action.id === "open-published");
  return (
    <>
      {bar?.status && <DraftStatus {...bar.status} />}
      {canShare && <ShareButton app={app} isPrimary={!showsAction} />}
      {showsAction && <DraftActionButton app={app} action={bar.action} />}
      {draft.isConfirming && (
        <ConfirmPrompt
          title={t`Publish this app?`}
          description={t`This publishes your changes and updates the live app for everyone who uses it.`}
          confirmLabel={t`Publish`}
          onConfirm={() => void draft.confirmPublish()}
          onCancel={() => draft.cancelPublish()}
        />
      )}
    </>
  );
});

interface ShareButtonProps {
  app: OpenApp;
  isPrimary: boolean;
}

/**
 * The popover is controlled: it is open while naming.isSharing is true, so opening and closing
 * work by asking naming to change that. Actions from the panel arrive without a checked type and
 * are cast, so the panel under this content key has to send values of AppShareAction.
 */
const ShareButton = observer(function ShareButton({ app, isPrimary }: ShareButtonProps) {
  const { naming } = app;
  // The look and the data-next-step mark go together: the toolbar keeps the label of the marked
  // button down to 440px, while the labels of others go at 816px.
  const Kind = isPrimary ? PrimaryButton : SecondaryButton;
  return (
    <Tooltip content={t`Share`} side="bottom">
      <OverlayPopoverTrigger
        open={naming.isSharing}
        onOpenChange={(isOpen) => (isOpen ? naming.requestShare() : naming.closeShare())}
        contentKey={PanelContentKey.AppShare}
        contentProps={{ ...naming.shareOverlay }}
        onAction={(action) => naming.dispatchShare(action as AppShareAction)}
        align="end"
        sideOffset={8}
        focusOnOpen="by-key"
      >
        <Kind left={<ShareIcon size={14} />} data-next-step={isPrimary}>
          <span data-label>{t`Share`}</span>
        </Kind>
      </OverlayPopoverTrigger>
    </Tooltip>
  );
});

/**
 * The Record type demands an entry for each action id, so a new id without a look fails the type
 * check. "publish" alone is blue; "open-published" and "view-log" are plain, as they change
 * nothing in the app.
 */
const buttons: Record<DraftActionId, { Kind: typeof Button; icon: ReactNode }> = {
  save: { Kind: PrimaryButton, icon: <FloppyDiskIcon size={14} /> },
  "retry-save": { Kind: PrimaryButton, icon: <ArrowClockwiseIcon size={14} /> },
  pull: { Kind: PrimaryButton, icon: <ArrowDownIcon size={14} /> },
  push: { Kind: PrimaryButton, icon: <ArrowUpIcon size={14} /> },
  resolve: { Kind: PrimaryButton, icon: <GitMergeIcon size={14} /> },
  publish: { Kind: BlueButton, icon: <RocketLaunchIcon size={14} /> },
  "retry-publish": { Kind: PrimaryButton, icon: <ArrowClockwiseIcon size={14} /> },
  "review-release": { Kind: PrimaryButton, icon: <RocketLaunchIcon size={14} /> },
  "open-published": { Kind: Button, icon: <ArrowSquareOutIcon size={14} /> },
  "view-log": { Kind: Button, icon: <TerminalWindowIcon size={14} /> },
};

interface DraftActionButtonProps {
  app: OpenApp;
  action: DraftBar["action"];
}

const DraftActionButton = observer(function DraftActionButton(props: DraftActionButtonProps) {
  const { app, action } = props;
  // A missing isRunning counts as not running. While the action runs, loading receives the label
  // itself, otherwise false. Whether the button is enabled is asked anew on each render, so it
  // follows the observable state that canRunDraftAction reads.
  const { id, isRunning = false, label } = action;
  const { Kind, icon } = buttons[id];
  return (
    <Tooltip content={id === "save" ? t`Save changes` : label} side="bottom">
      <Kind
        data-next-step
        left={icon}
        loading={isRunning && label}
        disabled={!canRunDraftAction(app, id)}
        onClick={() => void runDraftAction(app, id)}
      >
        <span data-label>{label}</span>
      </Kind>
    </Tooltip>
  );
});
