import { t } from "@lingui/core/macro";
import { ArrowDownIcon } from "@phosphor-icons/react/ArrowDown";
import { observer } from "mobx-react-lite";
import { type RefObject, useLayoutEffect, useRef } from "react";
import styled from "styled-components";
import type { ThreadTab } from "#shared/runtime/conversation/thread/tab/thread-tab.ts";
import type { Thread } from "#shared/runtime/conversation/thread/thread.ts";
import { AgentFace } from "../../components/avatar/agent-face.tsx";
import { Avatar } from "../../components/avatar/avatar.tsx";
import { raised } from "../../components/tokens/colors.ts";
import { fadeIn } from "../../components/tokens/fade-in.ts";
import { spacing } from "../../components/tokens/sizes.ts";
import { Tooltip } from "../../components/tooltip/tooltip.tsx";
import type { ChatInputHandle } from "../../composer/chat-input.tsx";
import { LandingIntro } from "../../composer/landing/landing-intro.tsx";
import { transcriptColumnPx } from "../../transcript/index.ts";
import { PanelStack } from "../chips/panel-stack.tsx";
import { RequiredActionDock } from "../chips/required-action-dock.tsx";
import { TurnErrorBanner } from "../chips/turn-error-banner.tsx";
import { MessageEditForm } from "../frames/message-edit-form.tsx";
import { lowWindow, MainComposer } from "./main-composer.tsx";
import { useKeyboardReturn } from "./use-keyboard-return.ts";

const heroAvatarSize = 72;
/** A dock that changes by no more than this moves nothing in the transcript. */
const hysteresisPx = 2;

/** Only what it holds takes the pointer, so the transcript scrolls beside and between that. */
const Dock = styled.div<{ $isCentred: boolean }>`
  --dock-inset: 32px;
  position: absolute;
  inset: auto 0 ${({ $isCentred }) => ($isCentred ? "50%" : 0)};
  z-index: 10;
  display: flex;
  justify-content: center;
  max-height: 100%;
  padding: ${spacing.xl}px 24px var(--dock-inset);
  translate: ${({ $isCentred }) => ($isCentred ? "0 50%" : "none")};
  pointer-events: none;
  transition: 0.28s cubic-bezier(0.2, 0, 0, 1);
  transition-property: bottom, translate;

  @media ${lowWindow} {
    --dock-inset: 12px;
  }
`;

const Column = styled.div`
  position: relative;
  display: flex;
  flex-direction: column;
  justify-content: flex-end;
  gap: ${spacing.md}px;
  width: 100%;
  min-width: 0;
  max-width: ${transcriptColumnPx}px;

  > form {
    pointer-events: auto;
  }
`;

const ToBottom = styled.button`
  position: absolute;
  bottom: calc(100% + 30px);
  left: calc(50% - 18px);
  display: grid;
  place-items: center;
  width: 36px;
  height: 36px;
  border: 0.5px solid var(--border-strong);
  border-radius: 50%;
  background: ${raised("--popover-bg")};
  color: var(--text-secondary);
  box-shadow: 0 2px 8px rgb(0 0 0 / 12%);
  pointer-events: auto;
  animation: ${fadeIn} 0.15s ease-out;

  &:is(:hover, :focus-visible) {
    color: var(--text-primary);
  }
`;

interface ComposerDockProps {
  tab: ThreadTab;
  thread: Thread;
  chatInput: RefObject<ChatInputHandle | null>;
  onSubmitEdit(messageId: string): void;
}

/** The composer and all that stands above it: in the middle of an empty thread, else at the bottom. */
export const ComposerDock = observer(function ComposerDock(props: ComposerDockProps) {
  const { tab, thread, chatInput, onSubmitEdit } = props;
  const isEmpty = tab.isEmptyConversation;
  const column = useClearanceReport(thread);
  useKeyboardReturn(column, chatInput, thread);
  return (
    <Dock $isCentred={isEmpty} data-empty-conversation={isEmpty || undefined}>
      <Column ref={column} data-kept-clear>
        <ScrollToBottomButton thread={thread} />
        {isEmpty && <Hero tab={tab} />}
        <TurnErrorBanner store={thread} />
        <RequiredActionDock store={thread} />
        <DetachedEdit thread={thread} onSubmitEdit={onSubmitEdit} />
        <PanelStack store={thread} />
        <MainComposer {...{ tab, thread, chatInput }} />
      </Column>
    </Dock>
  );
});

/** Tells the transcript how much of it the dock covers, so that its last row can be read above that. */
function useClearanceReport({ display: { scroll } }: Thread) {
  const column = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    const box = column.current;
    if (!box) return;
    const sizes = new ResizeObserver(() => {
      const inset = getComputedStyle(box).getPropertyValue("--dock-inset");
      const clearance = box.offsetHeight + Number.parseInt(inset, 10);
      // A hidden tab has no sizes.
      if (box.offsetWidth > 0 && Math.abs(clearance - scroll.composerClearancePx) > hysteresisPx) {
        const composer = box.querySelector<HTMLElement>(":scope > form:last-child");
        scroll.setComposerClearancePx(clearance, box.offsetHeight - (composer?.offsetHeight ?? 0));
      }
    });
    sizes.observe(box);
    // The room below it is a part of the dock alone.
    if (box.parentElement) sizes.observe(box.parentElement, { box: "border-box" });
    return () => sizes.disconnect();
  }, [scroll]);
  return column;
}

const ScrollToBottomButton = observer(function ScrollToBottomButton(props: { thread: Thread }) {
  const { scroll } = props.thread.display;
  if (!scroll.canShowScrollButton) return null;
  return (
    <Tooltip content={t`Scroll to bottom`}>
      <ToBottom
        type="button"
        aria-label={t`Scroll to bottom`}
        // The button goes at once, and would take the keyboard with it.
        onMouseDown={(event) => event.preventDefault()}
        onClick={() => scroll.requestPinToLatest()}
      >
        <ArrowDownIcon size={20} weight="bold" />
      </ToBottom>
    </Tooltip>
  );
});

const Hero = observer(function Hero({ tab: { agent, presentation } }: { tab: ThreadTab }) {
  if (!agent) return null;
  const { name, avatarUrl, avatarConfig } = agent;
  const avatar =
    agent.kind === "space_assistant" ? (
      <AgentFace size={heroAvatarSize} follow />
    ) : (
      <Avatar {...{ name, avatarUrl, avatarConfig }} size={heroAvatarSize} follow />
    );
  return (
    <LandingIntro
      avatar={avatar}
      title={presentation?.heroTitle || name}
      subtitle={presentation?.heroSubtitle}
    />
  );
});

/** An edit whose message is not loaded, or was deleted elsewhere. */
const DetachedEdit = observer(function DetachedEdit({
  thread,
  onSubmitEdit,
}: Pick<ComposerDockProps, "thread" | "onSubmitEdit">) {
  const { composer, history } = thread;
  const messageId = composer.editingMessageId;
  const input = messageId && composer.getEditInput(messageId);
  if (!input || composer.editingMessageIndex >= 0 || !history.hydrated) return null;
  return <MessageEditForm {...{ messageId, input, onSubmitEdit }} store={thread} autoFocus />;
});
