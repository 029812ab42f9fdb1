import { observer } from "mobx-react-lite";
import { memo, useEffect, useRef } from "react";
import styled from "styled-components";
import type { OpenTab } from "#shared/runtime/workspace/tabs/open-tab.ts";
import type { TabsStore } from "#shared/runtime/workspace/tabs/tabs-store.ts";
import { IsCovered } from "../../components/is-covered.ts";
import { MissingCodeNote } from "../../components/missing-code-note.tsx";
import { onDemand } from "../../components/on-demand.tsx";
import { useLoadUntilThere } from "../../components/use-load-until-there.ts";
import { runtime } from "../../runtime.ts";
import { TabView } from "./tab-view-registry.tsx";

/** It clips and cannot scroll: the page would scroll it to a focused element, and native views would jump. */
export const LayerStack = styled.div`
  position: relative;
  flex: 1;
  min-width: 0;
  min-height: 0;
  overflow: clip;
`;

export const Layer = styled.div`
  position: absolute;
  inset: 0;
  z-index: 1;
  display: flex;
  flex-direction: column;
  overflow: clip;

  /* Not by "aria-hidden": a dialog sets that too, on the tab that is in view below it. */
  &[data-covered="true"] {
    z-index: 0;
    /* Nothing in it is laid out again while the divider is dragged. */
    content-visibility: hidden;

    /* This is inherited, so each switch would style all that both tabs hold anew. */
    @supports not (content-visibility: hidden) {
      visibility: hidden;
    }
  }
`;

interface TabLayersProps {
  store: TabsStore;
  /** Null while something else covers them all. */
  shownTab: OpenTab | null;
}

/** Every tab keeps its view, one above the other. A restored one gets it when it is first shown. */
export const TabLayers = observer(function TabLayers({ store, shownTab }: TabLayersProps) {
  const threadFailure = store.activeThreadTab && store.threadContents.loadError;
  useLoadUntilThere(threadFailure !== null, () => store.threadContents.load());
  if (threadFailure) {
    return (
      <Layer>
        <MissingCodeNote remedy={threadFailure.remedy} />
      </Layer>
    );
  }
  const dormantIds = new Set(store.dormantTabIds);
  // A frame that moves within the document loads anew, so the order is not that of the strip.
  return [...store.tabs, ...store.awayTabs]
    .filter(({ id }) => !dormantIds.has(id))
    .toSorted((a, b) => (a.id < b.id ? -1 : 1))
    .map((tab) => <TabLayer key={`${tab.id}:${tab.type}`} tab={tab} isShown={tab === shownTab} />);
});

/** No tab rests before its lifecycle is there. */
const TabPictures = onDemand(
  async () => (await import("./tab-pictures.tsx")).TabPictures,
  () => true,
);

const StillTabView = memo(TabView);

export const TabLayer = observer(function TabLayer(props: { tab: OpenTab; isShown: boolean }) {
  const { tab, isShown } = props;
  const frame = useRef<HTMLDivElement>(null);
  useEffect(() => runtime.browser.registerTabContentElement(tab.id, () => frame.current), [tab.id]);

  return (
    <Layer
      ref={frame}
      aria-hidden={!isShown}
      data-covered={!isShown}
      data-tab-content="true"
      data-tab-id={tab.id}
      data-thread-id={tab.type === "thread" ? tab.threadId : undefined}
    >
      {runtime.tabs.lifecycle && <TabPictures tab={tab} isShown={isShown} layer={frame} />}
      <IsCovered value={!isShown}>
        <StillTabView tab={tab} />
      </IsCovered>
    </Layer>
  );
});
