import { t } from "@lingui/core/macro";
import {
  type CSSProperties,
  useEffect,
  useEffectEvent,
  useLayoutEffect,
  useRef,
  useState,
} from "react";
import styled from "styled-components";
import { closedPage } from "#shared/file-host-bridge/closed-page.ts";
import type {
  PreviewHostMessage,
  PreviewPageBox,
} from "#shared/file-host-bridge/preview-messages.ts";
import { isRecord, recordOf } from "#shared/json.ts";
import { documentTyping } from "#shared/runtime/files/previews/document-typing.ts";
import { runtime } from "../../runtime.ts";
import { isEditableTarget } from "../menu/native-menu.ts";
import { SpinnerRing } from "../spinner/spinner-ring.tsx";
import {
  forwardPreviewKey,
  isFromDocument,
  noteCaret,
  previewSandbox,
  sizeReportOf,
  typedFieldsOf,
} from "./frame-messages.ts";
import { LoadFailure } from "./load-failure.tsx";
import { PageNavigation } from "./page-navigation.tsx";
import {
  PREVIEW_LOGICAL_WIDTH,
  type PreviewLayout,
  pageIndexAtScroll,
  pageScrollTop,
  previewFrameLayout,
  previewGutterGap,
} from "./preview-layout.ts";
import { requestPreviewSecretRefs } from "./request-preview-secret-refs.ts";
import { type PreviewLoadPhase, usePreviewLoadPhase } from "./use-preview-load-phase.ts";

const PREVIEW_MEASURE_HEIGHT = 1200;
const PREVIEW_COLLAPSED_HEIGHT = 40;
const PREVIEW_ERROR_HEIGHT = 128;
const PREVIEW_TRANSITION_MS = 300;

const Container = styled.div`
  position: relative;
  width: 100%;
  overflow: clip;
  transition: height ${PREVIEW_TRANSITION_MS}ms ease-out;

  &[data-fill] {
    flex: 1;
    min-height: 0;
    height: 100%;
  }
`;

const Scroller = styled.div`
  position: absolute;
  inset: 0;
  overflow: clip;

  &[data-scrolls] {
    overflow: hidden auto;
  }
`;

const Frame = styled.iframe`
  position: absolute;
  border: none;
  transform-origin: 0 0;
  transition: opacity ${PREVIEW_TRANSITION_MS}ms ease-out;
  /* With a scheme of its own the document would be opaque in one of the themes. */
  color-scheme: none;
`;

const Loading = styled.div`
  position: absolute;
  inset: 0;
  display: grid;
  place-items: center;
`;

export interface PreviewFrameProps {
  /** The address of a document that carries the file host's bridge. */
  src: string;
  title: string;
  /** The address is that of a closed file host. Then the document stays there. */
  isClosed?: boolean;
  /** Hears that the document wants to read a file beside it, or something of another site. */
  onRefused?(isBeside: boolean): void;
  /** What the document finds in its storage, where it is asked for that: see `withStored`. */
  stored?: string;
  /** Fills its parent, in place of sizing itself by its document. */
  fill?: boolean;
  /** What the document was like when it was last shown, so that the frame has its size at once. */
  initialHeight?: number;
  initialPages?: readonly PreviewPageBox[];
  onHeight?(height: number, pages: readonly PreviewPageBox[]): void;
  /** Names the file. What is typed into it is kept under this, for when it is loaded again. */
  uri?: string;
  /** For who can give the document another address: the old one may have expired, or led nowhere for a while. */
  onFail?(): void;
  onRetry?(): void;
  maxViewportFraction?: number;
  maxFluidAspect?: number;
  forcePhase?: PreviewLoadPhase;
}

/** Shows a document that may be anyone's: as pages if it has any, else at the width of the frame. */
export function PreviewFrame({
  src,
  title,
  isClosed = false,
  onRefused,
  stored,
  fill = false,
  initialHeight = 0,
  initialPages = [],
  onHeight,
  uri,
  onFail,
  onRetry,
  maxViewportFraction,
  maxFluidAspect,
  forcePhase,
}: PreviewFrameProps) {
  const container = useRef<HTMLDivElement>(null);
  const scroller = useRef<HTMLDivElement>(null);
  const frame = useRef<HTMLIFrameElement>(null);
  /** Where the last page that was asked for has scrolled to: it is the current one, however short. */
  const scrolledTo = useRef(-1);
  const [size, setSize] = useState({ width: 0, height: 0 });
  const [{ height: docHeight, pages }, setDocument] = useState({
    height: initialHeight,
    pages: initialPages,
  });
  const [pageIndex, setPageIndex] = useState(0);
  const load = usePreviewLoadPhase(src);
  const phase = forcePhase ?? load.phase;

  const layout = previewFrameLayout({
    containerWidth: size.width,
    containerHeight: fill ? size.height : undefined,
    docHeight,
    pages,
    pageIndex,
    viewportHeight: window.innerHeight,
    maxViewportFraction,
    maxFluidAspect,
  });
  const isRevealed = phase === "ready" && layout.mode !== "unmeasured";
  const stack = layout.mode === "paginated" && layout.scrollable ? layout : null;

  const post = (message: PreviewHostMessage) =>
    frame.current?.contentWindow?.postMessage(message, "*");

  const goToPage = (index: number) => {
    const target = Math.max(0, Math.min(index, pages.length - 1));
    const page = pages[target];
    if (!page) return;
    setPageIndex(target);
    if (!stack || !scroller.current) return;
    scroller.current.scrollTop = pageScrollTop(page.top, stack.scale, stack.stackPad);
    scrolledTo.current = scroller.current.scrollTop;
  };
  const onScroll = () => {
    if (!stack || !scroller.current) return;
    const { scrollTop, clientHeight } = scroller.current;
    if (scrollTop === scrolledTo.current) return;
    setPageIndex(pageIndexAtScroll(scrollTop, clientHeight, pages, stack.scale, stack.stackPad));
  };

  const takeReport = (report: NonNullable<ReturnType<typeof sizeReportOf>>) => {
    load.reportReady();
    // A page that fills its frame always reports the frame's height, and would shrink with every narrower window.
    const isFilling =
      isRevealed &&
      layout.mode === "fluid" &&
      report.height === layout.height &&
      report.height < docHeight;
    setDocument(isFilling ? { ...report, height: docHeight } : report);
    if (!fill) onHeight?.(report.height, report.pages);
  };
  const answerVault = async ({ id, secrets }: Record<string, unknown>) => {
    const answer = await requestPreviewSecretRefs(runtime, secrets);
    const isComplete = Object.keys(recordOf(secrets)).every((name) => answer.refs[name]);
    if (!isComplete)
      runtime.toast.error(t`The form was not sent: its secrets could not be stored.`);
    post({ type: "tovane-vault-response", id: Number(id), ...answer });
  };
  const onMessage = useEffectEvent((event: MessageEvent) => {
    const { data, source } = event;
    if (!source || source !== frame.current?.contentWindow) return;
    if (!isRecord(data) || !(isClosed || isFromDocument(src, event))) return;
    noteCaret(data, frame.current);
    if (data.type === "tovane-vault") return void answerVault(data);
    if (data.type === "tovane-preview-typed") {
      const typing = uri ? documentTyping(runtime, uri) : null;
      if (data.fields) return typing?.keep(typedFieldsOf(data));
      const fields = typing?.read() ?? [];
      return fields.length > 0 ? post({ type: "tovane-preview-typed", fields }) : undefined;
    }
    const report = sizeReportOf(data);
    if (report) return takeReport(report);
    if (forwardPreviewKey(data, frame.current)) return;
    if (data.type === "tovane-preview-refused") return onRefused?.(data.isBeside === true);
    if (data.type === "tovane-preview-wheel") {
      scroller.current?.scrollBy(Number(data.deltaX) || 0, Number(data.deltaY) || 0);
    } else if (data.type === "tovane-preview-page") {
      goToPage(pageIndex + (data.dir === 1 ? 1 : -1));
    }
  });

  const reportFailure = useEffectEvent(() => onFail?.());
  useEffect(() => {
    if (load.phase === "error") reportFailure();
  }, [load.phase]);
  const retry = () => {
    load.retry();
    onRetry?.();
  };

  const onKeyDown = useEffectEvent((event: KeyboardEvent) => {
    const { key, metaKey, ctrlKey, altKey, target } = event;
    if ((key !== "ArrowLeft" && key !== "ArrowRight") || metaKey || ctrlKey || altKey) return;
    if (pages.length < 2 || isEditableTarget(target)) return;
    // Hidden tabs hear all keys too.
    if (!container.current?.checkVisibility({ visibilityProperty: true })) return;
    const { activeElement: focused, body } = document;
    // A document is often opened by a link, which then has the keyboard and no use for arrows.
    const isFree = !focused || focused === body || focused.matches("a[href]");
    if (!isFree && !container.current.contains(focused)) return;
    if (focused === frame.current) return;
    event.preventDefault();
    goToPage(pageIndex + (key === "ArrowRight" ? 1 : -1));
  });

  useEffect(() => {
    const ending = new AbortController();
    const { signal } = ending;
    window.addEventListener("message", (event) => onMessage(event), { signal });
    if (fill) window.addEventListener("keydown", (event) => onKeyDown(event), { signal });
    return () => ending.abort();
  }, [fill]);

  // Before the first frame, so that a document whose size is known takes its place at once.
  useLayoutEffect(() => {
    const element = container.current;
    if (!element) return;
    const measure = () => {
      const { clientWidth: width, clientHeight: height } = element;
      // A hidden tab measures 0.
      if (width) setSize({ width, height });
    };
    const sizes = new ResizeObserver(measure);
    measure();
    sizes.observe(element);
    return () => sizes.disconnect();
  }, []);

  const gap = isRevealed && stack ? previewGutterGap(stack.stackPad, stack.scale) : 0;
  // biome-ignore lint/correctness/useExhaustiveDependencies: every new document has to hear it
  useEffect(() => {
    if (gap) post({ type: "tovane-preview-gutter", gap });
  }, [gap, isRevealed]);

  return (
    <Container
      ref={container}
      data-fill={fill || undefined}
      style={fill || !size.width ? undefined : { height: ownHeight(phase, layout) }}
    >
      <Scroller ref={scroller} data-scrolls={stack ? true : undefined} onScroll={onScroll}>
        {phase !== "error" && src && (
          <Frame
            key={`${src}#${load.reloadNonce}`}
            ref={frame}
            title={title}
            name={stored}
            {...(isClosed
              ? { srcDoc: closedPage(src, `sandbox="${previewSandbox(src)}"`) }
              : { src, sandbox: previewSandbox(src) })}
            style={isRevealed ? placement(layout) : measuring}
            onError={load.reportError}
          />
        )}
        {stack && (
          <div
            style={{ width: 1, height: stack.contentHeight * stack.scale + 2 * stack.stackPad }}
          />
        )}
      </Scroller>
      {phase === "error" && <LoadFailure onRetry={retry} />}
      {phase === "loading" && !fill && (
        <Loading role="status" aria-label={t`Loading`}>
          {(load.showSpinner || forcePhase) && (
            <SpinnerRing size={14} borderWidth={1.5} spinDurationS={0.7} />
          )}
        </Loading>
      )}
      {isRevealed && layout.mode === "paginated" && layout.pageCount > 1 && (
        <PageNavigation {...layout} onGoTo={goToPage} />
      )}
    </Container>
  );
}

function ownHeight(phase: PreviewLoadPhase, layout: PreviewLayout): number {
  if (phase === "error") return PREVIEW_ERROR_HEIGHT;
  if (layout.mode === "unmeasured") return PREVIEW_COLLAPSED_HEIGHT;
  return layout.mode === "fluid" ? layout.height : layout.stageHeight;
}

/** A document lays itself out before anyone sees it. */
const measuring: CSSProperties = {
  top: 0,
  left: 0,
  width: PREVIEW_LOGICAL_WIDTH,
  height: PREVIEW_MEASURE_HEIGHT,
  opacity: 0,
  pointerEvents: "none",
};

function placement(layout: PreviewLayout): CSSProperties {
  if (layout.mode !== "paginated") {
    const height = layout.mode === "fluid" ? layout.height : 0;
    // Browsers show a page without a background on white.
    return { top: 0, left: 0, width: "100%", height, background: "white" };
  }
  const { scale, logicalWidth, contentHeight, offsetX, offsetY, pageTop } = layout;
  return {
    left: offsetX,
    top: layout.scrollable ? layout.stackPad : offsetY,
    width: logicalWidth,
    height: contentHeight,
    transform: `scale(${scale}) translateY(${layout.scrollable ? 0 : -pageTop}px)`,
  };
}
