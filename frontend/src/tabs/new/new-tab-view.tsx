/*
 * Builds the page of a new tab around one NewTabComposer, which the heading, the suggestions, the
 * input and the starters share. Files and drive items dropped anywhere on the page go into the
 * same input. A submit of the form and one from the input itself both end in executeSubmit of the
 * composer. A tab that is for conversation only goes without the toolbar and the default browser
 * offer.
 */
import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import { useLayoutEffect, useMemo, useRef } from "react";
import styled from "styled-components";
import { NewTabComposer } from "#shared/runtime/workspace/new-tab/new-tab-composer.ts";
import type { NewTabStore } from "#shared/runtime/workspace/new-tab/new-tab-store.ts";
import { AgentFace } from "../../components/avatar/agent-face.tsx";
import { onDemand } from "../../components/on-demand.tsx";
import { spacing } from "../../components/tokens/sizes.ts";
import { addComposerFiles } from "../../composer/attachments/add-composer-files.ts";
import { ComposerDropZone } from "../../composer/attachments/composer-drop-zone.tsx";
import type { ChatInputHandle } from "../../composer/chat-input.tsx";
import { insertDriveMentions } from "../../composer/insert-drive-mentions.ts";
import { IncognitoNotice } from "../../composer/landing/incognito-notice.tsx";
import { LandingIntro } from "../../composer/landing/landing-intro.tsx";
import { CentringSpacer } from "./centring-spacer.tsx";
import { NewTabBox, NewTabSuggestionList } from "./new-tab-box.tsx";
import { PromptProposal } from "./prompt-proposal.tsx";

// The draft of the chat column shows none of these.
const NewTabToolbar = onDemand(async () => (await import("./new-tab-toolbar.tsx")).NewTabToolbar);
/**
 * StarterSlot mounts this only once the composer wants starters, so their code isn't needed
 * before.
 */
const Starters = onDemand(async () => (await import("./starters/starters.tsx")).Starters);
const DefaultBrowserNudge = onDemand(
  async () => (await import("./default-browser-nudge.tsx")).DefaultBrowserNudge,
  () => true,
);

/** So many files does a drop beside the box add to it. */
const maxDroppedFiles = 5;

/**
 * This is the element that scrolls, and CentringSpacer finds it by its data-new-tab-page
 * attribute, so the attribute has to stay on it. The value "incognito" overrides the colour
 * variables here, and everything inside inherits them.
 */
const Page = styled.div`
  position: relative;
  display: flex;
  flex: 1;
  flex-direction: column;
  align-items: center;
  min-height: 0;
  padding: ${spacing.xl}px;
  overflow: hidden auto;
  overscroll-behavior: contain;
  background: var(--thread-bg);
  --thread-bg: var(--bg-main);

  &[data-new-tab-page="incognito"] {
    --thread-bg: var(--incognito-bg);
    --chat-input-bg: var(--incognito-bg-elevated);
  }
`;

/**
 * It may grow but not shrink, so content that is too tall makes the page scroll instead of being
 * squeezed. In 900px of room it is 700px wide, in 500px it takes all 500px.
 */
const Column = styled.div`
  flex: 1 0 auto;
  width: min(700px, 100%);
  container: new-tab-page / inline-size;
`;

const Positioned = styled.div`
  position: relative;
`;

const NoticeSlot = styled.div`
  margin-top: ${spacing.xl}px;
`;

/**
 * The fixed height holds the place while the nudge is still loading, dismissed or left out for
 * incognito, so its coming and going moves nothing else.
 */
const DefaultBrowserSlot = styled.div`
  flex: none;
  height: 36px;
  margin-top: ${spacing.md}px;
`;

interface NewTabViewProps {
  tab: NewTabStore;
}

/** The page on which a conversation begins. It reads nothing that a key changes; its parts do. */
export const NewTabView = observer(function NewTabView({ tab }: NewTabViewProps) {
  const { conversationOnly, incognito, input, runtime } = tab;
  const { defaultBrowser, session } = runtime;
  const chatInput = useRef<ChatInputHandle>(null);
  // A composer belongs to one tab. Drawing the page again keeps it, and another tab gets a new
  // one.
  const composer = useMemo(() => new NewTabComposer(tab), [tab]);
  // As a layout effect, init runs before the browser paints. When the composer is replaced, React
  // closes the old one before it starts the new one.
  useLayoutEffect(() => {
    composer.init();
    return () => composer.close();
  }, [composer]);

  const onError = (message: string) => void runtime.toast.error(message);
  // Nobody waits for the result, so onError is how a failure gets to the user, as a toast.
  const attach = (files: File[]) =>
    void addComposerFiles(input, files, { maxFiles: maxDroppedFiles, onError });
  return (
    <ComposerDropZone
      onFilesDropped={attach}
      onDriveItemsDropped={(keys) => insertDriveMentions(chatInput.current, keys)}
      onError={onError}
    >
      <Page data-new-tab-page={incognito ? "incognito" : "normal"}>
        {!conversationOnly && <NewTabToolbar tab={tab} />}
        <Column>
          <CentringSpacer tab={tab} />
          <Positioned
            as="form"
            onSubmit={(event) => {
              // Otherwise the browser would send the form itself and load the page anew.
              event.preventDefault();
              // The order matters: executeSubmit is given no text and works from what the stores
              // hold, so the input has to hand over its value first.
              chatInput.current?.syncValue();
              void composer.executeSubmit();
            }}
          >
            <Heading composer={composer} />
            <Positioned data-composer-area>
              <NewTabSuggestionList composer={composer} />
              <NewTabBox {...{ composer, chatInput }} />
            </Positioned>
          </Positioned>
          <PromptProposal tab={tab} />
          <StarterSlot composer={composer} />
          {incognito && (
            <NoticeSlot>
              <IncognitoNotice
                description={
                  tab.supportsBrowse
                    ? undefined
                    : t`Chats are private and auto-delete after 1 hour. Files are saved.`
                }
              />
            </NoticeSlot>
          )}
        </Column>
        {session.isLoggedInAsUser && !conversationOnly && (
          <DefaultBrowserSlot>
            {!incognito && defaultBrowser.shouldPromptDefault && (
              <DefaultBrowserNudge defaultBrowser={defaultBrowser} />
            )}
          </DefaultBrowserSlot>
        )}
      </Page>
    </ComposerDropZone>
  );
});

/**
 * Reads showStarters in an observer of its own, so that a change of it redraws this slot and not
 * the whole page.
 */
const StarterSlot = observer(function StarterSlot({ composer }: { composer: NewTabComposer }) {
  return composer.showStarters && <Starters tab={composer.tab} />;
});

const Heading = observer(function Heading({ composer }: { composer: NewTabComposer }) {
  const { conversationOnly, incognito, isComputerManaged, runtime } = composer.tab;
  // The intro gives way as soon as the composer says so, and the spacer then measures again if
  // that resizes the composer or the page.
  if (!composer.showLandingIntro) return null;
  // Only a logged-in user in a conversation-only tab gets the face; in the other cases the avatar
  // passed on is false.
  const hasFace = conversationOnly && runtime.session.isLoggedInAsUser;
  return (
    <LandingIntro
      incognito={incognito}
      computerManaged={isComputerManaged}
      avatar={hasFace && <AgentFace size={56} follow />}
    />
  );
});
