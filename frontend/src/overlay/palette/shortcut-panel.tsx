/*
 * Shows the named shortcuts in two groups, narrowed by a search line, and below them a footer on
 * the state of the keys. The query is the only state kept here, and each change of it filters both
 * groups again. Shortcuts and debug state come in as properties, and closing goes out as a `close`
 * action, so the opener decides when the panel goes.
 */
import { t } from "@lingui/core/macro";
import { CopyIcon } from "@phosphor-icons/react/Copy";
import { useEffect, useEffectEvent, useState } from "react";
import styled from "styled-components";
import { shortcutKeyFromEvent } from "#shared/runtime/ground/shortcuts/shortcut-keys.ts";
import type { ShortcutListItem } from "#shared/runtime/ground/shortcuts/shortcut-store.ts";
import { Button } from "../../components/button/button.tsx";
import { ModalHeader } from "../../components/modal/modal-header.tsx";
import { shortcutKeyLabels } from "../../components/tooltip/shortcut-labels.ts";
import { Tooltip } from "../../components/tooltip/tooltip.tsx";
import type { PanelContentProps } from "../panel-content.ts";
import { Keycaps } from "./keycaps.tsx";
import { SearchRow, SectionHeading } from "./search-row.tsx";
import {
  type ShortcutDebugState,
  shortcutDebugText,
  shortcutMatchesQuery,
} from "./shortcut-list.ts";

/**
 * The minimum height keeps the panel from collapsing as a search thins out the list. It is 220px,
 * or 30vh in a window lower than about 733px.
 */
const Groups = styled.div`
  flex: 1 1 auto;
  min-height: min(220px, 30vh);
  padding: 6px;
  overflow-y: auto;

  section + section {
    margin-top: 6px;
    border-top: 1px solid var(--border);
  }

  ul {
    margin: 0;
    padding: 0;
  }
`;

const Entry = styled.li`
  display: flex;
  align-items: center;
  justify-content: space-between;
  gap: 12px;
  min-height: 32px;
  padding: 4px 10px;
  color: var(--text-secondary);
`;

const Footer = styled.footer`
  display: flex;
  align-items: center;
  justify-content: space-between;
  padding: 10px 16px;
  border-top: 1px solid var(--border);

  pre {
    color: var(--text-muted);
    font: 11px var(--font-mono);
  }
`;

interface ShortcutPanelProps extends PanelContentProps {
  shortcuts: ShortcutListItem[];
  /**
   * Null leaves the footer out.
   */
  debugState: ShortcutDebugState | null;
}

/** The list of all keys that have a name. */
export function ShortcutPanel({ shortcuts, debugState, onAction }: ShortcutPanelProps) {
  const [query, setQuery] = useState("");
  const close = () => onAction({ type: "close" });
  // Called without a scope, it picks the entries whose scope is undefined, which are listed as
  // global. An entry with a new scope needs a `Group` of its own below to be seen.
  const listed = (scope?: string) =>
    shortcuts.filter((entry) => entry.scope === scope && shortcutMatchesQuery(entry, query));

  // An effect event, so that the listener, attached once, still calls the latest `onAction`. Keys
  // other than these two pass through untouched and reach the search line.
  const onKeyDown = useEffectEvent((event: KeyboardEvent) => {
    if (!["ctrl+/", "meta+/"].includes(shortcutKeyFromEvent(event))) return;
    event.preventDefault();
    event.stopPropagation();
    close();
  });
  // On the window, to come before the page's own key, which would open the list again.
  useEffect(() => {
    window.addEventListener("keydown", onKeyDown, { capture: true });
    // The capture flag has to be the same as on adding, or the listener would stay on the window
    // after the panel is gone.
    return () => window.removeEventListener("keydown", onKeyDown, { capture: true });
  }, []);

  return (
    <>
      <ModalHeader title={t`Shortcut panel`} closeKey="escape" onClose={close} />
      <SearchRow
        placeholder={t`Search shortcuts...`}
        value={query}
        onChange={(event) => setQuery(event.target.value)}
      />
      <Groups tabIndex={0}>
        <Group title={t`Drive`} entries={listed("Drive")} />
        <Group title={t`Global`} entries={listed()} />
      </Groups>
      {debugState && <DebugFooter state={debugState} />}
    </>
  );
}

function Group({ title, entries }: { title: string; entries: ShortcutListItem[] }) {
  // A group without a match goes away together with its heading.
  if (entries.length === 0) return null;
  return (
    <section>
      <SectionHeading as="h3">{title}</SectionHeading>
      <ul>
        {entries.map(({ key, name }) => (
          <Entry key={key}>
            <span>{name}</span>
            <Keycaps labels={shortcutKeyLabels(key)} />
          </Entry>
        ))}
      </ul>
    </section>
  );
}

/**
 * Shows a digest only. The button copies the longer text of `shortcutDebugText`, which adds the
 * age of each layer and the count of each key.
 */
function DebugFooter({ state }: { state: ShortcutDebugState }) {
  const lines = [
    `overlay: ${state.hasOverlay}`,
    `layers: ${state.layers.map(({ id }) => id).join(", ") || "(none)"}`,
    `activeScope: ${state.activeScope ?? "(none)"}`,
    `keys: ${state.keys.length}`,
  ];
  return (
    <Footer>
      <pre>{lines.join("\n")}</pre>
      <Tooltip content={t`Copy shortcut state`}>
        <Button onClick={() => navigator.clipboard.writeText(shortcutDebugText(state))}>
          <CopyIcon size={14} />
          {t`Copy state`}
        </Button>
      </Tooltip>
    </Footer>
  );
}
