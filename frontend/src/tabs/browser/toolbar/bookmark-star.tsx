/*
 * Draws a star whose label, look and icon follow the tab's bookmark state, and hands a press to
 * the tab; the observer redraws it when that state changes. A page that can't be bookmarked has no
 * star at all.
 */
import { t } from "@lingui/core/macro";
import { StarIcon } from "@phosphor-icons/react/Star";
import { observer } from "mobx-react-lite";
import type { BrowserTab } from "#shared/runtime/browser/tab/browser-tab.ts";
import { ToolbarButton } from "./toolbar-button.tsx";

/** Keeps the page among the bookmarks, or takes it out of them. */
export const BookmarkStar = observer(function BookmarkStar({ tab }: { tab: BrowserTab }) {
  if (!tab.canBookmarkCurrentUrl) return null;
  const isKept = tab.isCurrentUrlBookmarked;
  return (
    <ToolbarButton
      label={isKept ? t`Edit bookmark` : t`Bookmark this page`}
      selected={isKept}
      onClick={() => tab.toggleBookmark()}
    >
      {isKept ? <StarIcon size={16} weight="fill" /> : <StarIcon size={16} />}
    </ToolbarButton>
  );
});
