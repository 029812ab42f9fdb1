/*
 * Exercises the message composer in the configurations that different places of the program give
 * it, along with the mention list, the suggestion list and the landing texts. Every Composer owns
 * a ComposerInput store; typing changes the store, the observer redraws, and configurationOf
 * derives the props of the box afresh from the text. Submitting writes the text to the log and
 * empties the store. Nothing is sent anywhere, so all samples can be used freely and independently
 * of each other.
 */
import { observer } from "mobx-react-lite";
import { type ReactNode, useRef, useState } from "react";
import styled from "styled-components";
import type { OmniboxSuggestion } from "#shared/runtime/browser/omnibox/suggestion.ts";
import { ComposerInput } from "#shared/runtime/conversation/composer/composer-input.ts";
import type { Mention } from "#shared/types/mention.ts";
import { classifyInput } from "#shared/url/typed-address.ts";
import { SegmentedControl } from "../../components/form/segmented-control.tsx";
import { ComposerActionButtons } from "../../composer/actions/composer-action-buttons.tsx";
import { addComposerFiles } from "../../composer/attachments/add-composer-files.ts";
import { ComposerDropZone } from "../../composer/attachments/composer-drop-zone.tsx";
import {
  ChatInput,
  type ChatInputHandle,
  type ChatInputProps,
} from "../../composer/chat-input.tsx";
import { IncognitoNotice } from "../../composer/landing/incognito-notice.tsx";
import { LandingIntro } from "../../composer/landing/landing-intro.tsx";
import { ComposerSuggestionList } from "../../composer/suggestions/composer-suggestion-list.tsx";
import { RichTextInput } from "../../editor/rich-text-input.tsx";
import { runtime } from "../../runtime.ts";
import { gallery } from "../gallery-state.ts";
import { type GallerySection, Sample } from "../section.tsx";

const Column = styled.div`
  position: relative;
  display: grid;
  gap: 12px;
  width: min(640px, 100%);
`;

const Outline = styled(Column)`
  padding: 8px 12px;
  border: 1px solid var(--border-strong);
  border-radius: 10px;
`;

/**
 * The const assertion makes the ids literal, and the Caller type is derived from them. A new entry
 * therefore extends Caller too, and in configurationOf it would be treated like the new-tab page
 * unless it gets a branch of its own.
 */
const callers = [
  { id: "thread", label: "Thread pane" },
  { id: "edit", label: "Inline edit" },
  { id: "new-tab", label: "New-tab page" },
  { id: "automation", label: "Automation modal" },
] as const;

type Caller = (typeof callers)[number]["id"];

const completed = "localhost:3000";

/**
 * Reads the text only for the last caller, the new-tab page, whose props depend on what has been
 * typed. Since it is called while an observer renders, that read is what makes the box switch
 * modes during typing.
 */
function configurationOf(caller: Caller, { text }: ComposerInput): Partial<ChatInputProps> {
  if (caller === "thread") return {};
  if (caller === "automation") return { showNotificationPriority: true };
  if (caller === "edit") {
    return { editorMaxHeight: 480, onCancelMode: () => gallery.writeLine("cancel") };
  }
  const isAddress = classifyInput(text) === "browse";
  // Offers the rest of the one known address. Typing "local" gives "host:3000"; an empty box, a
  // different text or the full address gives an empty string, and then ghostParts is null.
  const completion = text && completed.startsWith(text) ? completed.slice(text.length) : "";
  // An address takes precedence over a sum. The pattern accepts exactly two whole numbers with one
  // operator and at most one space on either side: "6*7" and "6 * 7" switch to copy mode, "6*7*2"
  // does not.
  return {
    highlight: isAddress ? "browse" : /^\d+ ?[-+*/] ?\d+$/.test(text) ? "copy" : undefined,
    showPlusButton: !isAddress,
    hideModelSwitcher: isAddress,
    singleLine: isAddress,
    ghostParts: completion ? { completion, detail: " – Your own machine" } : null,
    pasteSingleLinkAsPlainTextWhenEmpty: true,
    onTab: (direction) => gallery.writeLine(`tab: ${direction}`),
  };
}

interface ComposerProps extends Partial<ChatInputProps> {
  label: string;
  caller?: Caller;
  /** Drawn before the box. */
  children?: ReactNode;
}

const Composer = observer(function Composer({
  caller = "thread",
  children,
  ...rest
}: ComposerProps) {
  // The initialiser function runs on mount only, so the store lives as long as the component and
  // its text survives a change of caller.
  const [store] = useState(() => new ComposerInput());
  const handle = useRef<ChatInputHandle>(null);
  // Order of precedence in the props of ChatInput: this configuration comes first, the props given
  // to Composer override it, and the store, the submit handler and the action buttons come last,
  // so that a user of Composer cannot replace them.
  const configuration = configurationOf(caller, store);
  // The text has to be logged before the reset, which clears the store it is read from. Both the
  // form's submit event and the box's own onSubmit end up here.
  const submit = () => {
    gallery.writeLine(`submit: ${store.text}`);
    store.reset();
  };
  return (
    <ComposerDropZone
      onFilesDropped={(files) => void addComposerFiles(store, files)}
      onError={(message) => runtime.toast.error(message)}
    >
      {children}
      <form
        aria-label={rest.label}
        onSubmit={(event) => {
          // Without this the browser would carry out its own form submission and reload the page.
          event.preventDefault();
          submit();
        }}
      >
        <ChatInput
          {...configuration}
          {...rest}
          ref={handle}
          store={store}
          onSubmit={submit}
          actions={
            <ComposerActionButtons
              ownerId={rest.label}
              input={store}
              hasContent={store.hasContent}
              isEditMode={caller === "edit"}
              voiceOnly={caller === "automation"}
              isBrowseMode={configuration.highlight === "browse"}
              isCopyMode={configuration.highlight === "copy"}
            />
          }
        />
      </form>
      {store.error && <div role="alert">{store.error}</div>}
    </ComposerDropZone>
  );
});

/**
 * Both composers follow one caller but hold separate stores, which shows whether text, focus or
 * attachments of one leak into the other.
 */
function Composers() {
  const [caller, setCaller] = useState<Caller>("thread");
  return (
    <Column>
      <SegmentedControl options={callers} value={caller} onChange={setCaller} />
      <Composer label="Upper composer" caller={caller} />
      <Composer label="Lower composer" caller={caller} />
    </Column>
  );
}

const candidates = Array.from({ length: 40 }, (_, index): Mention => {
  const id = String(index + 1);
  return { id, type: "thread", label: `Candidate ${id}`, threadId: id, iconName: "chat-circle" };
});

/**
 * Matches any part of the label, ignoring case: "4" finds candidates 4, 14, 24, 34 and 40, and an
 * empty query finds all 40. The exact word "slow" is the exception: it waits two seconds and then
 * returns everything, so the list can be watched while waiting, or while an answer arrives after
 * the query has moved on.
 */
async function findCandidates(query: string): Promise<Mention[]> {
  if (query !== "slow") {
    return candidates.filter(({ label }) => label.toLowerCase().includes(query.toLowerCase()));
  }
  await new Promise((resolve) => setTimeout(resolve, 2000));
  return candidates;
}

function MentionList() {
  const [text, setText] = useState("");
  const submit = () => {
    gallery.writeLine(`submit: ${text}`);
    setText("");
  };
  return (
    <Outline>
      <RichTextInput
        plainText
        compact
        label="Mention list"
        value={text}
        onChange={setText}
        onSubmit={submit}
        mentionSearch={findCandidates}
      />
    </Outline>
  );
}

const page = (path: string) =>
  ({ type: "navigate", url: `https://www.example.com/${path}` }) as const;

/**
 * One entry for each of eight kinds, so every row style appears once. Their primary actions cover
 * asking, navigating, copying and opening a thread; selecting a row here only logs its kind.
 */
const suggestions: OmniboxSuggestion[] = [
  { kind: "ask-ai", label: "plan a trip", primary: { type: "ask-ai", prompt: "plan a trip" } },
  { kind: "search", label: "plan a trip", subtitle: "Search", primary: page("search") },
  { kind: "go-to-url", label: "example.com", primary: page("") },
  { kind: "history", label: "Timetables", primary: page("trains?day=2") },
  { kind: "bookmark", label: "Packing list", primary: page("packing") },
  { kind: "answer", label: "42", subtitle: "6 * 7", primary: { type: "copy", text: "42" } },
  { kind: "chrome-extension", label: "Look it up", primary: page("keyword") },
  {
    kind: "thread",
    label: "Trips",
    primary: { type: "open-thread", threadId: "t", title: "Trips" },
  },
];

function Suggestions() {
  // Arrow keys, Tab and the hovering pointer all move this one index, so the highlight continues
  // from wherever the last of them left it.
  const [selectedIndex, setSelectedIndex] = useState(0);
  // Adding the length before taking the remainder keeps the result from going negative, as % keeps
  // the sign in JavaScript. With 8 entries, a step back from 0 gives (0 - 1 + 8) % 8 = 7, and a
  // step forward from 7 gives 16 % 8 = 0.
  const move = (delta: number) =>
    setSelectedIndex((index) => (index + delta + suggestions.length) % suggestions.length);
  // Keys other than the two arrows find no delta: nothing moves and the result is false. For the
  // arrows it is true, which tells the caller apart the keys that were used here.
  const onKeyDown = ({ key }: KeyboardEvent) => {
    const delta = { ArrowUp: 1, ArrowDown: -1 }[key];
    if (delta) move(delta);
    return delta !== undefined;
  };
  return (
    <Column style={{ marginTop: 390 }}>
      <Composer
        label="Suggesting composer"
        onKeyDown={onKeyDown}
        onTab={(direction) => move(direction === "forward" ? 1 : -1)}
      >
        <ComposerSuggestionList
          {...{ suggestions, selectedIndex }}
          onHoverIndex={setSelectedIndex}
          onSelect={({ kind }) => gallery.writeLine(`suggestion: ${kind}`)}
        />
      </Composer>
    </Column>
  );
}

function Content() {
  return (
    <>
      <Sample name="Composers">
        <Composers />
      </Sample>
      <Sample name="Mention list">
        <MentionList />
      </Sample>
      <Sample name="Suggestions">
        <Suggestions />
      </Sample>
      <Sample name="LandingIntro and IncognitoNotice">
        <Column style={{ marginTop: 100 }}>
          <LandingIntro incognito subtitle="A line below the title" />
          <IncognitoNotice />
        </Column>
      </Sample>
    </>
  );
}

export const section: GallerySection = { title: "Composers", Content };
