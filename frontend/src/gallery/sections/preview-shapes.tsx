/*
 * Previews the sample documents in PreviewFrame, as cards and once filling a pane. Nothing is
 * loaded until the section scrolls into view: Content watches its place and then mounts Samples.
 * There each document becomes a blob address, which lives as long as Samples is mounted. Phase and
 * reload count together form a frame's key, so changing either one starts that frame from the
 * beginning.
 */
import { ArrowClockwiseIcon } from "@phosphor-icons/react/ArrowClockwise";
import { useEffect, useRef, useState } from "react";
import styled from "styled-components";
import { injectFileHostBridge } from "#shared/file-host-bridge/file-host-bridge.ts";
import { Button } from "../../components/button/button.tsx";
import { IconButton } from "../../components/button/icon-button.tsx";
import { SegmentedControl } from "../../components/form/segmented-control.tsx";
import { PreviewFrame } from "../../components/preview-frame/preview-frame.tsx";
import { smoothCorners } from "../../components/tokens/corners.ts";
import { ZoomablePreview } from "../../components/zoomable-preview/zoomable-preview.tsx";
import { sampleDocuments } from "../sample-documents.ts";
import { type GallerySection, Sample } from "../section.tsx";

/**
 * The ids "loading" and "error" are passed on as forced phases, while "auto" means that none is
 * forced. The literal types from "as const" are what the phase state is typed by.
 */
const phases = [
  {
    id: "auto",
    label: "Auto (real load)",
    hint: "Loads for real: loading strip → revealed document.",
  },
  { id: "loading", label: "Loading", hint: "Pinned to the loading strip (spinner)." },
  { id: "error", label: "Error", hint: "Pinned to the failed-to-load panel (with Retry)." },
] as const;

const Column = styled.div`
  display: flex;
  flex-direction: column;
  gap: 16px;
  width: 100%;
  max-width: 760px;
`;

/**
 * The height gives the empty place a size, so the sections below it are not pulled up before the
 * samples are mounted.
 */
const Place = styled.div`
  min-height: 400px;
`;

const Card = styled.article`
  overflow: hidden;
  border: 1px solid var(--border);
  ${smoothCorners("12px")}
`;

const Header = styled.header`
  display: flex;
  align-items: center;
  gap: 8px;
  padding: 8px 12px;
  border-bottom: 1px solid var(--border);

  span {
    flex: 1;
    color: var(--text-muted);
  }
`;

const Pane = styled.div`
  width: 640px;
  height: 500px;
  border: 1px solid var(--border);
`;

/** The samples as addresses, while the section is shown. */
function useSampleUrls() {
  // Empty during the first render, as effects run after it; the frames get an empty src until the
  // addresses are set.
  const [urls, setUrls] = useState<Record<string, string>>({});
  useEffect(() => {
    const made = sampleDocuments.map(({ key, html }) => {
      // The bridge has to be put into the HTML before the blob is made, because a blob's content
      // cannot change afterwards.
      const page = new Blob([injectFileHostBridge(html)], { type: "text/html;charset=utf-8" });
      return [key, URL.createObjectURL(page)] as const;
    });
    setUrls(Object.fromEntries(made));
    return () => {
      // An object address keeps its blob in memory until it is revoked. The list belongs to this
      // run of the effect, so a second run's addresses are not touched.
      for (const [, url] of made) URL.revokeObjectURL(url);
    };
  }, []);
  return urls;
}

/** A gallery that is opened for something else should not run a page for each sample. */
function Content() {
  const place = useRef<HTMLDivElement>(null);
  // Goes from false to true and never back: scrolling away keeps the frames and their state.
  const [isSeen, setSeen] = useState(false);
  useEffect(() => {
    // One element is observed, so the first entry is enough.
    const sight = new IntersectionObserver(([entry]) => {
      if (entry?.isIntersecting) setSeen(true);
    });
    if (place.current) sight.observe(place.current);
    // Stops the watching on unmount; until then it goes on, and repeated sightings set the same
    // value without effect.
    return () => sight.disconnect();
  }, []);
  return <Place ref={place}>{isSeen && <Samples />}</Place>;
}

function Samples() {
  const urls = useSampleUrls();
  const [phaseId, setPhaseId] = useState<(typeof phases)[number]["id"]>("auto");
  // Counts reloads by sample key; a key that is not there counts as 0.
  const [reloads, setReloads] = useState<Record<string, number>>({});
  // Raises the count of each given key and keeps the others. From an empty record, reloading
  // "deck" gives { deck: 1 }, and its frame key goes from "auto-0" to "auto-1", which makes React
  // mount a new frame. Working from the current state keeps quick clicks from being lost.
  const reload = (...keys: string[]) =>
    setReloads((current) => ({
      ...current,
      ...Object.fromEntries(keys.map((key) => [key, (current[key] ?? 0) + 1])),
    }));

  // Switching the phase remounts all cards, since the phase is in every card's key. The frame in
  // the pane has no such key: neither the phase nor the reload buttons reach it. It takes the
  // sample with the key "deck", and would get an empty src if that key were renamed.
  return (
    <>
      <Sample name="PreviewFrame: same primitive, chosen by the document. Pages → letterboxed slideshow; no pages → fluid responsive.">
        <Column>
          <div>
            <Button
              left={<ArrowClockwiseIcon size={14} />}
              onClick={() => reload(...sampleDocuments.map(({ key }) => key))}
            >
              Reload all
            </Button>
          </div>
          <SegmentedControl value={phaseId} options={phases} onChange={setPhaseId} />
          {phases.find(({ id }) => id === phaseId)?.hint}
          {sampleDocuments.map(({ key, label, note }) => (
            <Card key={key} aria-label={label}>
              <Header>
                <strong>{label}</strong>
                <span>{note}</span>
                <IconButton
                  $variant="plain"
                  $size="sm"
                  title="Reload this preview"
                  aria-label="Reload this preview"
                  onClick={() => reload(key)}
                >
                  <ArrowClockwiseIcon size={14} />
                </IconButton>
              </Header>
              <PreviewFrame
                key={`${phaseId}-${reloads[key] ?? 0}`}
                src={urls[key] ?? ""}
                title={label}
                forcePhase={phaseId === "auto" ? undefined : phaseId}
              />
            </Card>
          ))}
        </Column>
      </Sample>
      <Sample name="PreviewFrame that fills a pane: all pages, one below the other">
        <Pane data-testid="filled-preview">
          <ZoomablePreview active={false}>
            <PreviewFrame fill src={urls.deck ?? ""} title="Deck in a pane" />
          </ZoomablePreview>
        </Pane>
      </Sample>
    </>
  );
}

export const section: GallerySection = { title: "HTML preview shapes", Content };
