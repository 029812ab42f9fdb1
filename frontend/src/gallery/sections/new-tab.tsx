import { observable } from "mobx";
import { useMemo, useState } from "react";
import styled from "styled-components";
import type { AppRuntime } from "#shared/runtime/app-runtime.ts";
import type { OmniboxSuggestion } from "#shared/runtime/browser/omnibox/suggestion.ts";
import { SuggestionsEnginePlaceholder } from "#shared/runtime/browser/placeholders/suggestions-engine.ts";
import { NewTabStore } from "#shared/runtime/workspace/new-tab/new-tab-store.ts";
import { webSearchUrl } from "#shared/url/web-search.ts";
import { SegmentedControl } from "../../components/form/segmented-control.tsx";
import { runtime } from "../../runtime.ts";
import { NewTabView } from "../../tabs/new/new-tab-view.tsx";
import { gallery } from "../gallery-state.ts";
import { type GallerySection, Sample } from "../section.tsx";

const Frame = styled.div`
  width: 100%;
  height: 600px;
  overflow: hidden;
  border: 1px solid var(--border-strong);
  border-radius: 10px;
`;

// It begins hidden, since the page takes the keyboard.
const variants = [
  { id: "hidden", label: "No page" },
  { id: "user", label: "Of a user" },
  { id: "suggesting", label: "With proposals" },
  { id: "visitor", label: "Of a visitor" },
  { id: "computer", label: "Of a computer" },
] as const;

type Variant = (typeof variants)[number]["id"];

class SampleEngine extends SuggestionsEnginePlaceholder {
  @observable private accessor text = "";

  override get results(): OmniboxSuggestion[] {
    const { text } = this;
    if (!text) return [];
    const length = String(text.length);
    return [
      {
        kind: "history",
        label: "Timetables",
        primary: { type: "navigate", url: "https://trains.test/" },
      },
      {
        kind: "ask-ai",
        label: "Ask Tovane",
        subtitle: text,
        primary: { type: "ask-ai", prompt: text },
      },
      {
        kind: "search",
        label: text,
        primary: { type: "navigate", url: webSearchUrl(text, runtime.api.baseUrl) },
      },
      {
        kind: "answer",
        label: length,
        subtitle: "characters",
        primary: { type: "copy", text: length },
      },
    ];
  }

  override setText(text: string) {
    this.text = text;
  }
}

/** The gallery's runtime as that of a desktop program with somebody signed in; the log tells what would open. */
function sampleRuntime(variant: Variant): AppRuntime {
  const tell = (line: string) => () => gallery.writeLine(line);
  const canAccessApp = variant !== "visitor";
  const defaultBrowser = observable({
    shouldPromptDefault: true,
    requestDefault: tell("make default browser"),
    dismissPrompt() {
      defaultBrowser.shouldPromptDefault = false;
    },
  });
  const own = {
    canBrowse: true,
    canOpenTab: () => true,
    suggestionsEnabled: variant === "suggesting",
    session: {
      canAccessApp,
      isLoggedInAsUser: canAccessApp && variant !== "computer",
      isLoggedInAsComputer: variant === "computer",
      requireAuth() {
        if (!canAccessApp) gallery.writeLine("sign in");
        return canAccessApp;
      },
    },
    defaultBrowser,
    incognito: { enabled: false, setEnabled() {} },
    terminal: { openTerminal: tell("open terminal") },
    panes: Object.create(runtime.panes, {
      navigation: { value: { openResource: tell("open browser tab") } },
    }),
    openDownloadApp: tell("offer download"),
  };
  return Object.create(runtime, Object.getOwnPropertyDescriptors(own));
}

function SamplePage({ variant }: { variant: Variant }) {
  const props = useMemo(() => {
    const context = {
      onTabConvert: async ({ message = "", visibility = "" }) =>
        gallery.writeLine(`${visibility} thread: ${message}`),
      onOpenUrl: (url: string) => gallery.writeLine(`open: ${url}`),
      onClose: () => gallery.writeLine("close tab"),
    };
    const tab = new NewTabStore("sample", { type: "new" }, sampleRuntime(variant), { context });
    return { tab, engine: new SampleEngine() };
  }, [variant]);
  return (
    <Frame>
      <NewTabView {...props} />
    </Frame>
  );
}

function Content() {
  const [variant, setVariant] = useState<Variant>("hidden");
  return (
    <Sample name="NewTabView">
      <SegmentedControl options={variants} value={variant} onChange={setVariant} />
      {variant !== "hidden" && <SamplePage key={variant} variant={variant} />}
    </Sample>
  );
}

export const section: GallerySection = { title: "New tab", Content };
