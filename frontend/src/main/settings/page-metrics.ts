/** In pixels. The head is what stays at the top: the search field, and in a narrow window the strip below it. */
export const pageMetrics = {
  columnWidth: 600,
  edge: 44,
  searchHeight: 40,
  headHeight: 114,
  stripHeight: 60,
  sidebarGap: 32,
  sidebarMinWidth: 150,
  /** Beside the sidebar. */
  sidebarMargin: 10,
};
