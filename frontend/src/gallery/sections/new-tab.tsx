/*
 * Shows the new tab page in the gallery under several made-up circumstances. The picked variant
 * goes to SamplePage, which builds a NewTabStore on a sample runtime and hands it to NewTabView.
 * That runtime inherits from the real one and overrides the parts that differ by variant or would
 * open something. Overridden actions write a line to the gallery log instead, as do the callbacks
 * in the store's context.
 */
import { observable } from "mobx";
import { useMemo, useState } from "react";
import styled from "styled-components";
import type { AppRuntime } from "#shared/runtime/app-runtime.ts";
import { NewTabStore } from "#shared/runtime/workspace/new-tab/new-tab-store.ts";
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

/** Made-up chats and pages that hold the text. */
function suggestFrom<Row extends object>(rows: Row[]) {
  // A row matches when the text occurs in its values joined by spaces, whatever the case. So "sea"
  // finds the tickets page by its title, while "trains" finds both pages by their address. A null
  // value joins as nothing, and an empty text matches every row.
  return (text: string) =>
    rows
      .filter((row) => Object.values(row).join(" ").toLowerCase().includes(text.toLowerCase()))
      .map((row) => ({ ...row, score: 1 }));
}

const suggestPages = suggestFrom([
  { title: "Timetables", url: "https://trains.test/", faviconUrl: null },
  { title: "Tickets to the sea", url: "https://trains.test/tickets", faviconUrl: null },
]);

const suggestThreads = suggestFrom([
  { title: "Trip to the sea", id: "trip" },
  { title: "Tea for twelve", id: "tea" },
]);

/** The gallery's runtime as that of a desktop program with somebody signed in; the log tells what would open. */
function sampleRuntime(variant: Variant): AppRuntime {
  // Returns a handler instead of writing at once, so the line appears when the page calls it and
  // not while the runtime is being built.
  const tell = (line: string) => () => gallery.writeLine(line);
  const canAccessApp = variant !== "visitor";
  // Observable, so that an observing view can drop the prompt once dismissPrompt clears the flag.
  // The method names the constant rather than "this", so it also works when passed on as a bare
  // function.
  const defaultBrowser = observable({
    shouldPromptDefault: true,
    requestDefault: tell("make default browser"),
    dismissPrompt() {
      defaultBrowser.shouldPromptDefault = false;
    },
  });
  // Thread and panes are built like the whole: each inherits from its real counterpart and
  // replaces a single property.
  const own = {
    canBrowse: true,
    canOpenTab: () => true,
    suggestionsEnabled: variant === "suggesting",
    session: {
      canAccessApp,
      isLoggedInAsUser: canAccessApp && variant !== "computer",
      isLoggedInAsComputer: variant === "computer",
      // Gives the answer as well as the log line: a visitor gets false, every other variant true
      // without a line.
      requireAuth() {
        if (!canAccessApp) gallery.writeLine("sign in");
        return canAccessApp;
      },
    },
    webSuggestEnabled: false,
    browserHistory: { suggest: suggestPages },
    bookmarks: { suggest: () => [] },
    thread: Object.create(runtime.thread, { list: { value: { suggest: suggestThreads } } }),
    defaultBrowser,
    incognito: { enabled: false, setEnabled() {} },
    terminal: { openTerminal: tell("open terminal") },
    panes: Object.create(runtime.panes, {
      navigation: { value: { openResource: tell("open browser tab") } },
    }),
    openDownloadApp: tell("offer download"),
  };
  // Members not named in "own" are still found on the real runtime through the prototype. Defining
  // them by descriptors leaves the real runtime untouched and does not run into accessors or
  // read-only properties there, as plain assignment could.
  return Object.create(runtime, Object.getOwnPropertyDescriptors(own));
}

function SamplePage({ variant }: { variant: Variant }) {
  // One store per variant: a later render with the same variant gets the same store and keeps what
  // was typed into it.
  const tab = useMemo(() => {
    const context = {
      onTabConvert: async ({ message = "", visibility = "" }) =>
        gallery.writeLine(`${visibility} thread: ${message}`),
      onOpenUrl: (url: string) => gallery.writeLine(`open: ${url}`),
      onClose: () => gallery.writeLine("close tab"),
    };
    return new NewTabStore("sample", { type: "new" }, sampleRuntime(variant), { context });
  }, [variant]);
  return (
    <Frame>
      <NewTabView tab={tab} />
    </Frame>
  );
}

function Content() {
  // The variant is also the key of SamplePage, so a switch from "user" to "visitor" mounts a fresh
  // page and carries no local state over.
  const [variant, setVariant] = useState<Variant>("hidden");
  return (
    <Sample name="NewTabView">
      <SegmentedControl options={variants} value={variant} onChange={setVariant} />
      {variant !== "hidden" && <SamplePage key={variant} variant={variant} />}
    </Sample>
  );
}

export const section: GallerySection = { title: "New tab", Content };
