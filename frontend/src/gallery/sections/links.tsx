/*
 * Shows link chips for many kinds of address, and citations for a few sources. One list of named
 * addresses is drawn twice, inline and as blocks, so the two displays can be compared entry by
 * entry. Above it a chip follows an address and a label typed by hand. The sources go through
 * `messageLinkViews` first, and the chips and the favicon stack draw the views that come out.
 */
import { useState } from "react";
import styled from "styled-components";
import { WEB_ORIGIN } from "#shared/build-settings/public-addresses.ts";
import { messageLinkViews } from "#shared/runtime/conversation/links/message-links.ts";
import { deepLinkUrl as link } from "#shared/url/build-deep-link.ts";
import { TextInput } from "../../components/field/text-input.ts";
import { CitationChip } from "../../components/links/citation-chip.tsx";
import { ChipDisplayMode } from "../../components/links/link-context.ts";
import { LinkFaviconStack } from "../../components/links/link-favicon-stack.tsx";
import { ResourceChip } from "../../components/links/resource-chip.tsx";
import { type GallerySection, Sample } from "../section.tsx";

const Field = styled(TextInput)`
  width: 320px;
`;

const List = styled.div`
  width: 360px;
`;

/**
 * Each name serves as the chip's text and as its React key, so it has to be unique; the chips
 * appear in the order written. Files and the folder use the same call and differ only in the name,
 * while the mount states its kind. The last entry is no page address at all, to show what the chip
 * makes of one.
 */
const links = Object.entries({
  "An outside page": "https://example.com/page",
  "notes.md": link.file(WEB_ORIGIN, "samples", "notes.md"),
  "photo.jpg": link.file(WEB_ORIGIN, "samples", "photo.jpg"),
  "A folder": link.file(WEB_ORIGIN, "samples", "folder"),
  "A mount": link.file(WEB_ORIGIN, "samples", "mount", { kind: "mount" }),
  "An app": link.app(WEB_ORIGIN, "planner"),
  "An app's preview": "http://planner-00000000-0000-4000-8000-000000000000.tunnel.localhost/",
  "The store": link.store(WEB_ORIGIN),
  "An automation": link.automation(WEB_ORIGIN, "daily"),
  "A skill": link.skill(WEB_ORIGIN, "writing"),
  "A thread": link.thread(WEB_ORIGIN, "plans"),
  "A secret": link.secret(WEB_ORIGIN, "key"),
  "A collection": link.secretCollection(WEB_ORIGIN, "keys"),
  "A tab": link.tab(WEB_ORIGIN, "terminal", "first"),
  "A browser tab": link.browserTab(WEB_ORIGIN, "first"),
  "A terminal": link.terminal(WEB_ORIGIN, "first"),
  "The settings": link.settings(WEB_ORIGIN),
  "A script": "javascript:alert(1)",
});

/**
 * The sources differ in what they carry: one has a title and a cited text, one only an address,
 * one a title but no text. Being a function, it does the conversion at render rather than on
 * import, and each call makes new views.
 */
const sources = () =>
  messageLinkViews([
    {
      url: "https://example.com/page",
      title: "An outside page",
      citedText: "What the reply took from it.",
    },
    { url: "https://www.example.org/" },
    { url: link.file(WEB_ORIGIN, "samples", "notes.md"), title: "notes.md" },
  ]);

function Content() {
  // Passed on at each key press, so the chip also gets addresses that are only half typed.
  const [address, setAddress] = useState("https://example.com/");
  // An emptied label is passed as undefined, so the chip gets no text of its own instead of an
  // empty one.
  const [label, setLabel] = useState("Your link");
  // The same elements are put in two places below. React allows this, as keys need to be unique
  // only among siblings. The block display comes from the wrapper around them, so the chips need
  // no prop for it.
  const chips = links.map(([name, href]) => (
    <ResourceChip key={name} href={href}>
      {name}
    </ResourceChip>
  ));

  return (
    <>
      <Sample name="ResourceChip">
        <Field
          aria-label="Address"
          value={address}
          onChange={({ target }) => setAddress(target.value)}
        />
        <Field aria-label="Label" value={label} onChange={({ target }) => setLabel(target.value)} />
        <ResourceChip href={address}>{label || undefined}</ResourceChip>
      </Sample>
      <Sample name="Inline">{chips}</Sample>
      <Sample name="As a block">
        <ChipDisplayMode value="block">{chips}</ChipDisplayMode>
      </Sample>
      <Sample name="CitationChip, LinkFaviconStack">
        <List>
          {sources().map((view) => (
            <CitationChip key={view.href} view={view} />
          ))}
        </List>
        <LinkFaviconStack views={sources()} />
      </Sample>
    </>
  );
}

export const section: GallerySection = { title: "Links", Content };
