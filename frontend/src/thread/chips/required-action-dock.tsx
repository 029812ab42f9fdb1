/*
 * Shows the question that holds up the agent, and sends the chosen answer to the thread's
 * operations. The dock picks the pending tool call, the card reads that call's store for texts,
 * buttons and timer, and each offer asks the operations whether it may be pressed. The question
 * ends by a button, by the shortcut for the primary answer, or by the timer running out. As long
 * as the card counts as unread, its buttons are disabled and the shortcut presses nothing.
 */
import { observer } from "mobx-react-lite";
import { useEffect, useState } from "react";
import styled, { keyframes } from "styled-components";
import { translateKnown } from "#shared/locale/i18n.ts";
import type { ToolCallSegment } from "#shared/runtime/conversation/thread/records/segments.ts";
import type { Thread } from "#shared/runtime/conversation/thread/thread.ts";
import type { ToolCallStore } from "#shared/runtime/conversation/tool-calls/tool-call-store.ts";
import type { RequiredActionButton } from "#shared/types/chat.ts";
import { DangerButton, PrimaryButton, SecondaryButton } from "../../components/button/button.tsx";
import { useIsUnread } from "../../components/button/use-second-click-guard.ts";
import { CardDescription, CardTextColumn, CardTitle } from "../../components/card/card-chrome.ts";
import { useShortcut } from "../../components/shortcut/use-shortcut.ts";
import { spacing } from "../../components/tokens/sizes.ts";
import { shortcutKeyLabels } from "../../components/tooltip/shortcut-labels.ts";
import { Tooltip } from "../../components/tooltip/tooltip.tsx";
import { useToolStore } from "../../transcript/index.ts";
import { DockCard } from "./dock-card.ts";

/**
 * The timeline is the scroll position: the mask holds until the last 20px and then gives way to
 * none. A text too short to scroll has no active timeline, and so no mask.
 */
const hasMore = keyframes`from { mask-image: linear-gradient(#000 calc(100% - 60px), transparent); }`;

/** A long text scrolls, and leaves the buttons in sight. It fades out as long as there is more to read. */
const Texts = styled(CardTextColumn)`
  flex: auto;
  max-height: max(240px, 40vh);
  overflow-y: auto;
  white-space: pre-wrap;
  animation: ${hasMore} linear both;
  animation-timeline: scroll(self);
  animation-range: calc(100% - 20px) 100%;
`;

/**
 * A fieldset, because disabling it disables every button within. The first child, the refusal, is
 * pushed to the left, away from the offers.
 */
const Footer = styled.fieldset`
  min-width: 0;
  margin: 0;
  padding: 0;
  border: 0;
  display: flex;
  flex-wrap: wrap;
  align-items: center;
  justify-content: flex-end;
  gap: ${spacing.md}px;
  color: var(--text-muted);

  > :first-child {
    margin-right: auto;
  }
`;

const Track = styled.div`
  flex: none;
  height: 4px;
  overflow: hidden;
  border-radius: 2px;
  background: var(--fill-subtle);
`;

const runOut = keyframes`to { scale: 0 1; }`;

const Fill = styled.div`
  height: 100%;
  background: var(--text-muted);
  transform-origin: left;
  animation: ${runOut} linear forwards;
`;

/** By then a thread that comes to the front has heard whether its question is over. */
const returnMs = 1_000;

const buttonsByVariant = {
  primary: PrimaryButton,
  destructive: DangerButton,
  secondary: SecondaryButton,
};

/** What the agent asks before it goes on, with a button for each answer. */
export const RequiredActionDock = observer(function RequiredActionDock({
  store,
}: {
  store: Thread;
}) {
  // The key gives each question a fresh card, so the unread guard and the timer bar start anew
  // with it.
  const call = store.operations.pendingRequiredActionTool;
  return call && <RequiredActionCard key={call.id} thread={store} call={call} />;
});

const RequiredActionCard = observer(function RequiredActionCard(props: {
  thread: Thread;
  call: ToolCallSegment;
}) {
  const { thread, call } = props;
  const { composer, operations } = thread;
  const tool = useToolStore(thread, call);
  const { requiredActionDisplay: asked } = tool;
  const isUnread = useIsUnread();
  const isTimed = tool.requiredActionHasTimer && tool.isRequiredActionInteractive;
  // A thread that rests, or has no connection, would not know that the question was answered elsewhere.
  const isRunningOut = isTimed && thread.isActiveTab && thread.runtime.syncStatus.connected;

  // Returns false when the keys belong elsewhere, and true without pressing anything when the key
  // is held down or the card is still unread.
  const agree = () => {
    // What is typed may be an objection.
    if (!thread.takesKeys || composer.input.hasContent || composer.isAnyEditing) return false;
    const isMeant = !isUnread && !thread.runtime.shortcut.isRepeat;
    return !isMeant || operations.pressRequiredActionPrimary();
  };
  useShortcut("mod+Enter", agree, { global: true }, [thread, isUnread]);

  // Runs again whenever the countdown stops or resumes, and then reads the time left afresh. With
  // 300ms left it waits 1000ms; the upper bound is there because setTimeout fires at once for a
  // delay above 2147483647ms.
  useEffect(() => {
    if (!isRunningOut) return;
    const expire = () => operations.expireRequiredAction(call.id);
    const remainingMs = Math.max(tool.requiredActionRemainingMs, returnMs);
    const timer = setTimeout(expire, Math.min(remainingMs, 2 ** 31 - 1));
    return () => clearTimeout(timer);
  }, [operations, tool, call.id, isRunningOut]);

  // Has to follow the hooks, which must run in the same order on every render.
  if (!asked) return null;
  const answer = ({ id, input }: RequiredActionButton) =>
    void operations.respondToRequiredAction(id, input, call.id);
  const { requiredActionDefaultNegative: refusal, requiredActionPrimaryButton: primary } = tool;
  // The primary button comes last, and so ends up at the right edge.
  const offers = [...tool.requiredActionSecondaryButtons, ...(primary ? [primary] : [])];

  return (
    <DockCard role="group" aria-label={asked.title}>
      <Texts role="alert">
        <CardTitle>{asked.title}</CardTitle>
        {asked.subtitle && <CardDescription>{asked.subtitle}</CardDescription>}
      </Texts>
      {isTimed && <TimerBar tool={tool} />}
      <Footer disabled={isUnread}>
        <SecondaryButton subtitle="Esc" onClick={() => answer(refusal)}>
          {refusal.label}
        </SecondaryButton>
        {asked.isInteractive
          ? offers.map((button) => (
              <Offer key={button.id} {...{ thread, tool, button }} onClick={() => answer(button)} />
            ))
          : asked.passiveStatus}
      </Footer>
    </DockCard>
  );
});

const Offer = observer(function Offer(props: {
  thread: Thread;
  tool: ToolCallStore;
  button: RequiredActionButton;
  onClick(): void;
}) {
  const { thread, tool, button, onClick } = props;
  const variant = tool.requiredActionButtonVariant(button);
  const { enabled, reason } = thread.operations.requiredActionButtonGate(button.id);
  const Button = buttonsByVariant[variant];
  const hint = variant === "primary" && shortcutKeyLabels("mod+enter").join(" ");
  const element = (
    <Button subtitle={hint} disabled={!enabled} onClick={onClick}>
      {translateKnown(button.label)}
    </Button>
  );
  if (!reason) return element;
  return (
    <Tooltip content={reason}>
      <span>{element}</span>
    </Tooltip>
  );
});

function TimerBar({ tool }: { tool: ToolCallStore }) {
  // Read once, so that width and duration belong to the same moment. With 30s left of 120s the bar
  // starts at 25% and shrinks to nothing in 30s; a new reading on a later render would shorten a
  // bar that is already shrinking.
  const [remainingMs] = useState(() => tool.requiredActionRemainingMs);
  const share = Math.min(1, remainingMs / (tool.requiredActionTimeoutMs ?? 1));
  return (
    <Track role="timer">
      <Fill style={{ width: `${share * 100}%`, animationDuration: `${remainingMs}ms` }} />
    </Track>
  );
}
