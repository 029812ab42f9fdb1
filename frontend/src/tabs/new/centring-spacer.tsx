import { observer } from "mobx-react-lite";
import { useLayoutEffect, useRef } from "react";
import styled from "styled-components";
import type { NewTabStore } from "#shared/runtime/workspace/new-tab/new-tab-store.ts";
import { composerOffset } from "./composer-offset.ts";

const Spacer = styled.div`
  flex: none;
  pointer-events: none;
`;

/**
 * Stands before the form, and centres the composer as tall as that is without text. So a text makes it
 * grow downwards only. The height is written directly: measuring draws no view again.
 */
export const CentringSpacer = observer(function CentringSpacer({ tab }: { tab: NewTabStore }) {
  const ref = useRef<HTMLDivElement>(null);
  const restingHeight = useRef(0);
  const { isBlank } = tab;
  const isNarrow = tab.runtime.frame.webNarrow;

  useLayoutEffect(() => {
    const spacer = ref.current;
    const page = spacer?.closest("[data-new-tab-page]");
    const composer = page?.querySelector("[data-composer-area]");
    if (!spacer || !page || !composer) return;
    const measureComposerOffset = () => {
      const { top, height } = composer.getBoundingClientRect();
      if (height === 0) return;
      if ((isBlank && tab.isBlank) || !restingHeight.current) restingHeight.current = height;
      const above = top + page.scrollTop - page.getBoundingClientRect().top - spacer.offsetHeight;
      const offset = composerOffset(page.clientHeight, restingHeight.current, above, isNarrow);
      spacer.style.height = `${offset}px`;
    };
    measureComposerOffset();
    const sizes = new ResizeObserver(measureComposerOffset);
    // A scrollbar that the spacer brings about must not count as a change.
    sizes.observe(page, { box: "border-box" });
    sizes.observe(composer);
    return () => sizes.disconnect();
  }, [tab, isBlank, isNarrow]);

  return <Spacer ref={ref} />;
});
