/*
 * Shows a resizable panel beside a neighbour, where either can fold away. Both fold states live in
 * Content: ResizableContainer reports through callbacks that a limit was reached, and the state
 * set there folds the part. The two buttons flip the same states, which is how a folded part comes
 * back.
 */
import { useState } from "react";
import styled from "styled-components";
import { Button } from "../../components/button/button.tsx";
import { ResizableContainer } from "../../components/resizable/resizable-container.tsx";
import { gallery } from "../gallery-state.ts";
import { type GallerySection, Sample } from "../section.tsx";

const Frame = styled.div`
  display: flex;
  width: 720px;
  height: 160px;
  overflow: hidden;
  border: 1px solid var(--border);
`;

const Side = styled.div`
  height: 100%;
  padding: 12px;
  background: var(--bg-sidebar);
`;

/**
 * Without min-width: 0 a flex item does not get narrower than its content, and the neighbour would
 * resist the growing panel.
 */
const Neighbour = styled.div`
  flex: 1;
  min-width: 0;
  padding: 12px;
`;

function Content() {
  const [isFolded, setFolded] = useState(false);
  const [isNeighbourFolded, setNeighbourFolded] = useState(false);
  return (
    <Sample name="ResizableContainer">
      <Frame>
        <ResizableContainer
          storageKey="gallery"
          maxSize={Number.POSITIVE_INFINITY}
          collapsed={isFolded}
          collapseAt={120}
          onCollapse={() => {
            // The container is told its folded state through "collapsed", so this callback has to
            // set it.
            setFolded(true);
            gallery.writeLine("panel: folded");
          }}
          peerCollapseAt={240}
          onPeerCollapse={() => {
            // The neighbour is taken out of the tree when folded, not just hidden.
            setNeighbourFolded(true);
            gallery.writeLine("neighbour: folded");
          }}
          onResizeEnd={() => gallery.writeLine("panel: resized")}
        >
          <Side>Folds when small</Side>
        </ResizableContainer>
        {!isNeighbourFolded && <Neighbour>Folds when crowded</Neighbour>}
      </Frame>
      <Button selected={!isFolded} onClick={() => setFolded(!isFolded)}>
        Panel
      </Button>
      <Button selected={!isNeighbourFolded} onClick={() => setNeighbourFolded(!isNeighbourFolded)}>
        Neighbour
      </Button>
    </Sample>
  );
}

export const section: GallerySection = { title: "Panel", Content };
