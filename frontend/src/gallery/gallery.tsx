/*
 * Lays out the sample sections between a bar of shared settings and a log of answers. The name and
 * the log live in one store, which the samples can share. The page itself observes nothing; the
 * small parts that read the store or the theme are observers, so a typed letter or a new line
 * doesn't render the whole page again.
 */
import { observer } from "mobx-react-lite";
import { useEffect, useRef } from "react";
import styled from "styled-components";
import { smoothCorners } from "../components/tokens/corners.ts";
import { fontSizes, spacing } from "../components/tokens/sizes.ts";
import { PagePanels } from "../overlay/page-panels.tsx";
import { runtime } from "../runtime.ts";
import { gallery } from "./gallery-state.ts";
import { gallerySections } from "./sections.ts";

const Page = styled.div`
  display: flex;
  flex-direction: column;
  height: 100%;
  font-size: ${fontSizes.body}px;
`;

const TopBar = styled.header`
  display: flex;
  align-items: center;
  gap: ${spacing.lg}px;
  padding: ${spacing.lg}px ${spacing.xl}px;
  border-bottom: 1px solid var(--border);

  button,
  input {
    padding: ${spacing.sm}px ${spacing.md}px;
    border: 1px solid var(--border-strong);
    background: var(--fill-faint);
    color: var(--text-primary);
    ${smoothCorners("var(--radius-md)")}
  }

  label {
    display: flex;
    align-items: center;
    gap: ${spacing.md}px;
  }
`;

/**
 * Scrolls by itself, so the bar above and the log below stay in view.
 */
const Sections = styled.main`
  flex: 1;
  min-height: 0;
  overflow: auto;
  padding: ${spacing.xl}px;
`;

const Section = styled.section`
  display: flex;
  flex-direction: column;
  gap: ${spacing.xl}px;
  margin-bottom: 40px;
`;

/**
 * Pre-wrap matters here: the older lines are one text joined by line breaks, which would otherwise
 * run together.
 */
const Log = styled.div`
  height: 96px;
  overflow: auto;
  padding: ${spacing.md}px ${spacing.xl}px;
  border-top: 1px solid var(--border);
  color: var(--text-secondary);
  font-family: var(--font-mono);
  font-size: ${fontSizes.small}px;
  white-space: pre-wrap;
  user-select: text;
`;

/** Every control of the kit in all its variants and states. */
export function Gallery() {
  // The title serves as the key, so no two sections may share one.
  return (
    <Page data-allow-shell-tab-focus="true">
      <TopBar>
        <ThemeSwitch />
        <NameField />
      </TopBar>
      <Sections>
        {gallerySections.map(({ title, Content }) => (
          <Section key={title} aria-label={title}>
            <h2>{title}</h2>
            <Content />
          </Section>
        ))}
      </Sections>
      <AnswerLog />
      <PagePanels />
    </Page>
  );
}

const ThemeSwitch = observer(function ThemeSwitch() {
  const { theme } = runtime;
  return (
    <button type="button" onClick={() => theme.switchMode()}>
      {theme.interfaceThemeSwitchSublabel}
    </button>
  );
});

const NameField = observer(function NameField() {
  return (
    <label>
      Name
      <input value={gallery.name} onChange={({ target }) => gallery.setName(target.value)} />
    </label>
  );
});

/** Older lines become one text, so that a log of thousands is as light as one of twenty. */
const recentLines = 20;

const AnswerLog = observer(function AnswerLog() {
  const element = useRef<HTMLDivElement>(null);
  // Copying reads the whole observable array, so each added line renders the log again.
  const lines = gallery.log.slice();
  // With 25 lines this is 5: the first five become one text and the other twenty get rows of their
  // own. Up to 20 lines it stays 0 and no joined text appears.
  const recentStart = Math.max(0, lines.length - recentLines);

  // biome-ignore lint/correctness/useExhaustiveDependencies: a new line scrolls into view
  useEffect(() => {
    // Effects run after the new row is in the page, so scrollHeight already includes it.
    element.current?.scrollTo({ top: element.current.scrollHeight });
  }, [lines.length]);

  return (
    <Log ref={element} role="log" aria-label="Log">
      {recentStart > 0 && <div>{lines.slice(0, recentStart).join("\n")}</div>}
      {lines.slice(recentStart).map((line, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: lines are only ever added at the end
        <div key={recentStart + index}>{line}</div>
      ))}
    </Log>
  );
});
