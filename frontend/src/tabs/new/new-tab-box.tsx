/*
 * Connects the composer of a new tab to the chat input and to the list of suggestions. The
 * composer says what the current text is meant for, and the input takes its highlight, buttons and
 * shape from that. Submitting and picking a suggestion both end in the composer, which carries
 * them out. The box and the list are separate observers, so a change that only one of them reads
 * doesn't redraw the other.
 */
import { t } from "@lingui/core/macro";
import { reaction } from "mobx";
import { observer } from "mobx-react-lite";
import { type RefObject, useEffect, useState } from "react";
import type { PendingFile } from "#shared/runtime/files/thread-files.ts";
import type { NewTabComposer } from "#shared/runtime/workspace/new-tab/new-tab-composer.ts";
import type { NewTabStore } from "#shared/runtime/workspace/new-tab/new-tab-store.ts";
import { onDemand } from "../../components/on-demand.tsx";
import { ComposerActionButtons } from "../../composer/actions/composer-action-buttons.tsx";
import { ChatInput, type ChatInputHandle } from "../../composer/chat-input.tsx";
import { answerSuggestionKey, useTabThroughSuggestions } from "./suggestion-keys.ts";

/**
 * The import runs inside the function, so this module doesn't load the list along with itself.
 */
const SuggestionList = onDemand(
  async () =>
    (await import("../../composer/suggestions/composer-suggestion-list.tsx"))
      .ComposerSuggestionList,
);

const PendingFileLightbox = onDemand(
  async () => (await import("../../files/pending-file-lightbox.tsx")).PendingFileLightbox,
);

interface NewTabBoxProps {
  composer: NewTabComposer;
  chatInput: RefObject<ChatInputHandle | null>;
}

/** The composer of the page, which looks like what Enter would do. */
export const NewTabBox = observer(function NewTabBox({ composer, chatInput }: NewTabBoxProps) {
  const { tab, suggestions, showAiComposerChrome, isBrowseIntent, isCopyIntent } = composer;
  const { id, input, runtime } = tab;
  const [previewed, setPreviewed] = useState<PendingFile | null>(null);
  // A reaction acts on changes only, so a tab that is active from the start gets no request from
  // here; autoFocus on the input serves that case. The returned disposer ends the watching. If the
  // tab has no store, the comparison is just false.
  useEffect(
    () =>
      reaction(
        () => runtime.panes.getTabStoreByTabId(id)?.activeTabId === id,
        (isActive) => isActive && input.requestFocusEnd(),
      ),
    [id, input, runtime],
  );

  // Copy intent is tested first and wins even while the AI controls show. Without it, those
  // controls mean no highlight, and their absence means "browse", which also makes the input a
  // single line without plus button or model switcher.
  return (
    <>
      <ChatInput
        ref={chatInput}
        store={input}
        autoFocus={() => !runtime.panes.isCovered}
        pasteSingleLinkAsPlainTextWhenEmpty
        placeholder={placeholderOf(tab)}
        showPlusButton={showAiComposerChrome}
        hideModelSwitcher={!showAiComposerChrome}
        singleLine={!showAiComposerChrome}
        highlight={isCopyIntent ? "copy" : showAiComposerChrome ? undefined : "browse"}
        ghostParts={suggestions.inlineGhostParts}
        onKeyDown={(event) => answerSuggestionKey(suggestions, event)}
        onSubmit={() => void composer.executeSubmit()}
        onFileClick={setPreviewed}
        onCancelMode={() => composer.cancel(() => chatInput.current?.clear())}
        actions={
          <ComposerActionButtons
            ownerId={id}
            input={input}
            hasContent={tab.hasContent}
            isBrowseMode={isBrowseIntent}
            isCopyMode={isCopyIntent}
          />
        }
      />
      {previewed && <PendingFileLightbox file={previewed} onClose={() => setPreviewed(null)} />}
    </>
  );
});

/**
 * The first match wins. Files on a blank tab bring the input's own placeholder even when the
 * computer is managed, and the login counts only when neither of the first two cases applies.
 */
function placeholderOf({ input, isBlank, isComputerManaged, runtime }: NewTabStore): string {
  if (input.hasFiles && isBlank) return input.inputPlaceholder;
  if (isComputerManaged) return t`Search or enter URL`;
  if (runtime.session.isLoggedInAsUser) return t`Build, ask, or navigate`;
  return t`What are we building today?`;
}

export const NewTabSuggestionList = observer(function NewTabSuggestionList(props: {
  composer: NewTabComposer;
}) {
  const { composer } = props;
  const { suggestions } = composer;
  // Has to stand before the early return, since React needs the same hooks in each render, also
  // when there are no suggestions.
  useTabThroughSuggestions(composer);
  if (suggestions.count === 0) return null;
  return (
    <SuggestionList
      suggestions={suggestions.unifiedSuggestions}
      selectedIndex={suggestions.displayedSuggestionIndex}
      onSelect={(suggestion) => void composer.executeSuggestion(suggestion)}
      onHoverIndex={(index) => suggestions.setSuggestionIndex(index)}
    />
  );
});
