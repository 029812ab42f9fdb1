import {
  PREVIEW_PAGE_GAP,
  type PreviewPageBox,
} from "#shared/file-host-bridge/preview-messages.ts";

/** The width of pages that do not say theirs, and of a document while it is measured. */
export const PREVIEW_LOGICAL_WIDTH = 1280;

interface PreviewMeasures {
  containerWidth: number;
  /** Given by a frame that fills its parent; one that does not sizes itself by its document. */
  containerHeight?: number;
  docHeight: number;
  pages: readonly PreviewPageBox[] | null;
  pageIndex: number;
  viewportHeight: number;
  /** The most that a frame takes: of the window's height, and of its own width. */
  maxViewportFraction?: number;
  maxFluidAspect?: number;
  logicalWidth?: number;
}

/** Pages as they are printed, scaled to fit: one at a time, or all of them in a scroller. */
export interface PaginatedLayout {
  mode: "paginated";
  pageIndex: number;
  pageCount: number;
  scale: number;
  logicalWidth: number;
  contentHeight: number;
  stageHeight: number;
  offsetX: number;
  offsetY: number;
  pageTop: number;
  pageHeight: number;
  scrollable: boolean;
  /** The room around a stack of pages. */
  stackPad: number;
}

export type PreviewLayout =
  { mode: "unmeasured" } | PaginatedLayout | { mode: "fluid"; height: number; scrollable: boolean };

export function previewFrameLayout(measures: PreviewMeasures): PreviewLayout {
  const { containerWidth, containerHeight = 0, docHeight, pages, viewportHeight } = measures;
  const { maxViewportFraction = 0.7, maxFluidAspect = 1.25 } = measures;
  if (containerWidth <= 0 || docHeight <= 0) return { mode: "unmeasured" };

  const maxHeight = containerHeight || Math.floor(viewportHeight * maxViewportFraction);
  if (pages?.length) return paginatedLayout(measures, pages, maxHeight);
  if (containerHeight) {
    const height = Math.round(containerHeight);
    return { mode: "fluid", height, scrollable: docHeight > containerHeight };
  }
  const height = Math.min(docHeight, maxHeight, Math.floor(containerWidth * maxFluidAspect));
  return { mode: "fluid", height, scrollable: docHeight > height };
}

function paginatedLayout(
  { containerWidth, containerHeight = 0, docHeight, ...measures }: PreviewMeasures,
  pages: readonly PreviewPageBox[],
  maxHeight: number,
): PaginatedLayout {
  const scrollable = containerHeight > 0;
  const pageIndex = Math.max(0, Math.min(measures.pageIndex, pages.length - 1));
  const page = pages[pageIndex] as PreviewPageBox;
  const pageHeight = page.height || docHeight;
  const widest = Math.max(...pages.map(({ width }) => width)) || PREVIEW_LOGICAL_WIDTH;
  const logicalWidth = measures.logicalWidth ?? (scrollable ? widest : page.width || widest);
  const stackPad = scrollable && pages.length > 1 ? PREVIEW_PAGE_GAP : 0;
  const scale = Math.min(
    Math.max(1, containerWidth - 2 * stackPad) / logicalWidth,
    scrollable ? 1 : maxHeight / pageHeight,
    1,
  );
  const stageHeight = Math.round(scrollable ? containerHeight : pageHeight * scale);
  return {
    mode: "paginated",
    pageIndex,
    pageCount: pages.length,
    scale,
    logicalWidth,
    contentHeight: docHeight,
    stageHeight,
    offsetX: Math.max(0, (containerWidth - logicalWidth * scale) / 2),
    offsetY: scrollable ? 0 : Math.max(0, (stageHeight - pageHeight * scale) / 2),
    pageTop: page.top,
    pageHeight,
    scrollable,
    stackPad,
  };
}

/** The pixels of the document that appear as `stackPad` pixels on the screen. */
export function previewGutterGap(stackPad: number, scale: number): number {
  return stackPad > 0 && scale > 0 ? stackPad / scale : 0;
}

export function pageScrollTop(top: number, scale: number, stackPad = 0): number {
  return Math.round(top * scale + stackPad);
}

/** The page in the middle of the scroller. */
export function pageIndexAtScroll(
  scrollTop: number,
  clientHeight: number,
  pages: readonly PreviewPageBox[] | null,
  scale: number,
  stackPad = 0,
): number {
  if (!pages || scale <= 0) return 0;
  const middle = (scrollTop - stackPad + clientHeight / 2) / scale;
  return Math.max(
    0,
    pages.findLastIndex(({ top }) => top <= middle),
  );
}
