/** What an empty address field shows in place of suggestions. */
export interface OmniboxIdleSurface {
  showRecents: boolean;
  showBookmarks: boolean;
  showFocusPager: boolean;
  showPromptChips: boolean;
}

/**
 * Recents and bookmarks can show together, and either brings the pager. Prompt chips are the
 * fallback: false, 0, 3 gives bookmarks and pager, while false, 0, 0 gives chips alone.
 */
export function omniboxIdleSurfaceFor(
  hasSuggestions: boolean,
  recentsCount: number,
  bookmarksCount: number,
): OmniboxIdleSurface {
  const showRecents = !hasSuggestions && recentsCount > 0;
  const showBookmarks = !hasSuggestions && bookmarksCount > 0;
  const showFocusPager = showRecents || showBookmarks;
  const showPromptChips = !hasSuggestions && !showFocusPager;
  return { showRecents, showBookmarks, showFocusPager, showPromptChips };
}
