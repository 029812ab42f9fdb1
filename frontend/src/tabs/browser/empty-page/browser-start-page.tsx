/*
 * Draws the start page of an empty tab: recent items or bookmarks, one list at a time, with the
 * ad-blocking chip in the corner. Both lists come from the runtime and end in the same row
 * component. Picking a row first calls onOpen and then opens the item. The switches and rows share
 * one way of handling presses, which acts on mouse down without taking the focus. With both lists
 * empty, only the corner is left.
 */
import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import { type MouseEvent, type ReactNode, useState } from "react";
import styled, { keyframes } from "styled-components";
import type { RecentItem } from "#shared/runtime/workspace/recents/recent-item.ts";
import { Favicon } from "../../../components/icon/favicon.tsx";
import { StatusDot } from "../../../components/icon/status-dot.tsx";
import { TabIconView } from "../../../components/icon/tab-icon-view.tsx";
import { smoothCorners } from "../../../components/tokens/corners.ts";
import { oneLine } from "../../../components/tokens/one-line.ts";
import { fontSizes, spacing } from "../../../components/tokens/sizes.ts";
import { runtime } from "../../../runtime.ts";
import { AdsBlockedTodayChip } from "./ads-blocked-today-chip.tsx";

/**
 * Limit handed to the bookmark store; the recents are listed without a cut here.
 */
const mostBookmarks = 50;

/**
 * No end state is given, so the column moves to its own normal opacity and position.
 */
const slideIn = keyframes`
  from { opacity: 0; translate: 0 8px; }
`;

const Place = styled.div`
  position: absolute;
  inset: 0;
  background: var(--browser-frame-bg);
`;

const Corner = styled.div`
  position: absolute;
  top: ${spacing.lg}px;
  right: ${spacing.lg}px;
`;

/** It grows downwards, and so stays where it is. */
const Column = styled.div`
  position: absolute;
  inset: 20% ${spacing.xl}px auto;
  display: flex;
  flex-direction: column;
  gap: ${spacing.md}px;
  max-width: 560px;
  max-height: 68%;
  margin: 0 auto;

  @media (prefers-reduced-motion: no-preference) {
    animation: ${slideIn} 0.2s ease-out;
  }
`;

const Switches = styled.div`
  display: flex;
  flex: none;
  gap: ${spacing.lg}px;
  padding: 0 ${spacing.lg}px;
`;

const Switch = styled.button`
  border: 0;
  background: transparent;
  color: var(--text-muted);
  font-size: ${fontSizes.body}px;
  font-weight: 600;

  &:hover,
  &:focus-visible,
  &[aria-pressed="true"] {
    color: var(--text-primary);
  }

  &:focus-visible {
    text-decoration: underline;
  }
`;

/**
 * Without the zero minimum the list could not shrink inside the column's height limit. With it the
 * rows scroll while the switches stay in view.
 */
const List = styled.div`
  min-height: 0;
  overflow: hidden auto;
`;

const Row = styled.button`
  display: flex;
  align-items: center;
  gap: ${spacing.lg}px;
  width: 100%;
  height: 40px;
  padding: 0 ${spacing.lg}px;
  border: 0;
  background: transparent;
  color: var(--text-primary);
  font-size: ${fontSizes.body}px;
  text-align: left;
  ${smoothCorners("12px")}

  &:hover,
  &:focus-visible {
    background: var(--fill-hover);
  }
`;

const IconBox = styled.span`
  display: grid;
  flex: none;
  place-content: center;
  width: 18px;
`;

const Texts = styled.span`
  ${oneLine}

  small {
    margin-left: ${spacing.md}px;
    color: var(--text-muted);
    font-size: ${fontSizes.small}px;
  }
`;

/** Where the user has been, and what they have kept. */
export const BrowserStartPage = observer(function BrowserStartPage(props: { onOpen(): void }) {
  const { bookmarks, recents } = runtime;
  const [choice, setChoice] = useState<"recents" | "bookmarks">("recents");
  const recent = recents.items;
  const kept = bookmarks.recentDisplayItems(mostBookmarks);
  // The choice counts only while its list has something. With "recents" chosen, no recents and 3
  // bookmarks, this is true and the bookmarks show; with "bookmarks" chosen and none kept, it is
  // false and the recents show.
  const showsKept = kept.length > 0 && (choice === "bookmarks" || recent.length === 0);
  // The focus is handed over first, while this page is still mounted: opening an item can end the
  // empty state and take the page away.
  const open = (act: () => void) => () => {
    props.onOpen();
    act();
  };

  // The list is keyed by what it shows, so a switch mounts a new one that starts scrolled to its
  // top.
  return (
    <Place>
      <Corner>
        <AdsBlockedTodayChip />
      </Corner>
      {(recent.length > 0 || kept.length > 0) && (
        <Column>
          <Switches>
            {recent.length > 0 && (
              <Switch aria-pressed={!showsKept} {...onPress(() => setChoice("recents"))}>
                {t`Recents`}
              </Switch>
            )}
            {kept.length > 0 && (
              <Switch aria-pressed={showsKept} {...onPress(() => setChoice("bookmarks"))}>
                {t`Bookmarks`}
              </Switch>
            )}
          </Switches>
          <List key={String(showsKept)} data-arrow-list="">
            {showsKept
              ? kept.map((item) => (
                  <StartRow
                    key={item.id}
                    icon={<Favicon url={item.url ?? ""} faviconUrl={item.faviconUrl} />}
                    title={item.title}
                    subtitle={item.url}
                    onOpen={open(() => bookmarks.open(item))}
                  />
                ))
              : recent.map((item) => (
                  <StartRow
                    key={`${item.kind}:${item.id}`}
                    icon={<RecentIcon item={item} />}
                    title={item.title}
                    subtitle={item.subtitle}
                    onOpen={open(() => void recents.open(item))}
                  />
                ))}
          </List>
        </Column>
      )}
    </Place>
  );
});

interface StartRowProps {
  icon: ReactNode;
  title: string;
  subtitle: string | null;
  onOpen(): void;
}

function StartRow({ icon, title, subtitle, onOpen }: StartRowProps) {
  return (
    <Row {...onPress(onOpen)}>
      <IconBox aria-hidden>{icon}</IconBox>
      <Texts>
        {title}
        {subtitle && <small>{subtitle}</small>}
      </Texts>
    </Row>
  );
}

/**
 * Threads come first and get a status dot even if they have a tab icon. Next comes the item's own
 * icon, and what remains gets a favicon, for which the item's id serves as the URL.
 */
function RecentIcon({ item }: { item: RecentItem }) {
  const { faviconUrl, id, isStreaming = false, isUnread = false, kind, tabIcon } = item;
  if (kind === "thread") return <StatusDot isStreaming={isStreaming} isUnread={isUnread} />;
  if (tabIcon) return <TabIconView icon={tabIcon} size={16} />;
  return <Favicon url={id} faviconUrl={faviconUrl} />;
}

/** The pointer acts at its press, and leaves the keyboard in the address field. */
function onPress(act: () => void) {
  // A mouse click follows its press with a detail of 1 or more and is ignored, so the action does
  // not run twice. A click made by a key has a detail of 0 and acts.
  return {
    type: "button",
    // Preventing the default keeps the focus from moving to the button. That holds for all mouse
    // buttons, but only the main one acts.
    onMouseDown(event: MouseEvent) {
      event.preventDefault();
      if (event.button === 0) act();
    },
    // Only a key has no press before.
    onClick: (event: MouseEvent) => event.detail === 0 && act(),
  } as const;
}
