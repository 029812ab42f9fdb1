// What lies above what in a window, each group from below to above. A group has a stacking context of
// its own, so its numbers count only among themselves.

/** Beside each other in the document. */
export const documentLayers = {
  /** A dialog that the page draws itself, over all of the window's screen. */
  dialog: 1000,
  fileLightbox: 1100,
  bootOverlay: 100_000,
  /** "App updates", which is offered where the start hangs. */
  updatesDialog: 999_999,
  dragPreview: 999_999,
  panels: 2_147_483_000,
  windowControls: 2_147_483_647,
};

/** Over the shell. What they cover takes neither keys nor the pointer: `panes.isCovered`. */
export const coverLayers = { firstSteps: 5, gate: 10 };

export const shellLayers = {
  paneControls: 20,
  sidebarEdge: 30,
  sidebarBackdrop: 40,
  sidebar: 50,
  announcements: 900,
};
